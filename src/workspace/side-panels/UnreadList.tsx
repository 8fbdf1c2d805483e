import { Button } from '../../ui/button.tsx';
import tiles from './tiles.module.css';

interface UnreadListProps {
  /** What it would hold. */
  what: string;
  onRetry(): void;
}

/** In place of a list that can't be read: an empty one would say that everything is gone. */
export const UnreadList = ({ what, onRetry }: UnreadListProps) => (
  <div className={tiles.empty} role="alert">
    <p>Your {what} could not be read.</p>
    <Button testId="read-list-again" onClick={onRetry}>
      Try again
    </Button>
  </div>
);
