/** Receives the events of a stream from the backend. */
export interface StreamListener {
  /** The stream is connected, for the first time or again. */
  onOpen?(): void;
  onEvent(event: { id: string; data: string }): void;
  onReconnecting?(): void;
  /** The backend has no such stream or has ended it, so it isn't tried again. */
  onRefused?(): void;
}
