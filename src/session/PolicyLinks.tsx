import { pageSettings } from '../backend/page-settings.ts';
import styles from './policy-links.module.css';

const PAGES = [
  { name: 'Privacy policy', path: '/privacy' },
  { name: 'Terms', path: '/terms' },
];

/** Links to the terms on the maker's website. They are missing in builds without a website. */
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
