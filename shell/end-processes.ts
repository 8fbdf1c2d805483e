interface EndingProcess {
  stop(): Promise<unknown>;
}

/**
 * Ends the two other processes. The backend goes last, since the page's last requests, such as a cancelled
 * generation, may still need it.
 */
export async function endProcesses(messages: EndingProcess, backend: EndingProcess) {
  await messages.stop();
  await backend.stop();
}
