import { pageSettings } from '../backend/page-settings.ts';
import styles from './policy-links.module.css';

const PAGES = [
  { name: 'Privacy policy', path: '/privacy' },
  { name: 'Terms', path: '/terms' },
];

/** What one agrees to, on the maker's website; a build that knows no website has no such pages. */
export const PolicyLinks = () =>
  pageSettings.websiteBaseUrl && (
    <p className={styles.links}>
      {PAGES.map(({ name, path }) => (
        <a
          key={path}
          href={pageSettings.websiteBaseUrl + path}
          target="_blank"
          rel="noreferrer"
          data-testid={`policy${path.replace('/', '-')}`}
        >
          {name}
        </a>
      ))}
    </p>
  );
