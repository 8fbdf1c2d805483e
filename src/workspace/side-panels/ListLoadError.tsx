import { Button } from '../../ui/button.tsx';
import tiles from './tiles.module.css';

interface UnreadListProps {
  /** The name of the list's content, such as "blueprints". */
  what: string;
  onRetry(): void;
}

/** Shown when a list could not be loaded. An empty list would look as if everything was deleted. */
export const ListLoadError = ({ what, onRetry }: UnreadListProps) => (
  <div className={tiles.empty} role="alert">
    <p>Your {what} could not be read.</p>
    <Button testId="read-list-again" onClick={onRetry}>
      Try again
    </Button>
  </div>
);
