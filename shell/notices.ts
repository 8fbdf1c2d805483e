import { app } from 'electron';
import { messageOf } from '../shared/failure.ts';
import { showMessageBox } from './dialogs.ts';

/** Tells the user what they would otherwise find out by missing something. Nothing waits for it. */
export function tellUser(detail: string) {
  showMessageBox({ type: 'warning', title: app.name, message: 'Please note', detail }).catch(
    (error) => console.error('[Notice] not shown:', messageOf(error)),
  );
}
