/** Whoever follows what the backend tells, one event after the other. */
export interface StreamListener {
  /** Also after each connection that was lost. */
  onOpen?(): void;
  onEvent(event: { id: string; data: string }): void;
  onReconnecting?(): void;
  /** The backend has nothing to tell here, now or later. */
  onRefused?(): void;
}
