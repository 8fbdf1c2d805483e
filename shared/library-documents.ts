/** The account that a project operation runs for. Access is decided by `id` alone. */
export interface ProjectAccount {
  id: string;
  email: string;
  displayName: string;
  photoURL: string;
}

/** An account that has used the library on this device. */
export interface RememberedAccount extends ProjectAccount {
  lastSeenAt: string;
}
