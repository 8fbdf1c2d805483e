/*
 * Asks what to do with changes that exist in this window alone before signing out. The project's
 * state holds a `decideOnLoss` function while an answer is awaited; calling it with true lets the
 * sign-out go on, and with false it stops it.
 */
import { useState } from 'react';
import { Button } from '../ui/button.tsx';
import { Dialog } from '../ui/dialog.tsx';
import { project, useProject } from '../workflow/index.ts';

/** Asks before the account signs out while changes exist that could not be saved anywhere. */
export function UnkeptChangesDialog() {
  // The function is removed from the state as soon as it is called, which closes the dialog.
  const decide = useProject((state) => state.decideOnLoss);
  return decide && <Question decide={decide} />;
}

function Question({ decide }: { decide(isAccepted: boolean): void }) {
  const [isSaving, setSaving] = useState(false);
  const [trouble, setTrouble] = useState('');
  // After a successful save the buttons stay disabled, as the answer takes the dialog away. After
  // a failure they work again and the question stays open, so nothing is lost without a decision.
  const saveFirst = async () => {
    setSaving(true);
    setTrouble('');
    if (await project.storeAllChanges()) return decide(true);
    setSaving(false);
    setTrouble('They still could not be saved.');
  };

  return (
    <Dialog
      title="Your latest changes are not saved"
      text="They could not be written to the disk and are only in this window. If you sign out now, they are lost."
      trouble={trouble}
      testId="unkept-changes"
      onCancel={() => decide(false)}
    >
      <Button testId="unkept-changes-stay" look="quiet" onClick={() => decide(false)}>
        Cancel
      </Button>
      <Button
        testId="unkept-changes-lose"
        look="danger"
        disabled={isSaving}
        onClick={() => decide(true)}
      >
        Sign out anyway
      </Button>
      <Button testId="unkept-changes-save" look="primary" disabled={isSaving} onClick={saveFirst}>
        {isSaving ? 'Saving…' : 'Save and sign out'}
      </Button>
    </Dialog>
  );
}
