/**
 * Shows the user a message. It is sent to the shell separately from the log, because the log can also
 * contain texts from outside.
 */
export function tellUser(notice: string) {
  console.error(notice);
  process.send?.({ notice });
}
