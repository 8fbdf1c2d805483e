/**
 * Shows the user a message about something that they would otherwise not notice. It goes to the
 * shell through a channel that nothing else uses, since the log also contains other people's words.
 */
export function tellUser(notice: string) {
  console.error(notice);
  process.send?.({ notice });
}
