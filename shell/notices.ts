import { app } from 'electron';
import { messageOf } from '../shared/failure.ts';
import { showMessageBox } from './dialogs.ts';

/**
 * Shows a message about something that the user would otherwise not notice. The caller doesn't wait
 * for the dialog.
 */
export function showNotice(detail: string) {
  showMessageBox({ type: 'warning', title: app.name, message: 'Please note', detail }).catch(
    (error) => console.error('[Notice] not shown:', messageOf(error)),
  );
}
