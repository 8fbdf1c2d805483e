/** A random id (UUID version 7) that sorts by the time when it was made. */
export function uuidv7(time = Date.now()) {
  const digits = time.toString(16).padStart(12, '0');
  const random = crypto.randomUUID();
  return `${digits.slice(0, 8)}-${digits.slice(8)}-7${random.slice(15)}`;
}
