/*
 * Offers three ways on from a canvas with unsaved changes: cancel, discard, or save and start
 * anew. The result of saving decides between calling onDone and showing the trouble in the dialog.
 * The save also starts by itself once the document no longer counts as changed.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { hasUnsavedChanges, useCanvas } from '../../document/store.ts';
import { Button } from '../../ui/button.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { project } from '../../workflow/index.ts';

/** Asks what to do with unsaved changes before a new canvas is opened. */
export function UnsavedChangesDialog({ onDone }: { onDone(): void }) {
  const [isSaving, setSaving] = useState(false);
  const [trouble, setTrouble] = useState('');
  const isOpen = useRef(true);
  useEffect(
    () => () => {
      isOpen.current = false;
    },
    [],
  );

  // holdAutosave is the effect itself, so a function that it returns runs as the cleanup at
  // unmount.
  useEffect(project.holdAutosave, []);

  const saveAndStart = async () => {
    setSaving(true);
    setTrouble('');
    const isStarted = await project.startNew();
    // Cancel stays enabled during a save, so the dialog may be gone by now. A late result must not
    // call onDone a second time.
    if (!isOpen.current) return;
    setSaving(false);
    if (isStarted) onDone();
    else setTrouble('Could not save this project. Your canvas was left unchanged.');
  };

  // If autosave has finished meanwhile, there is nothing left to ask.
  const isUnsaved = useCanvas(hasUnsavedChanges);
  // Reads the current isSaving without making it a dependency of the effect below.
  const goOn = useEffectEvent(() => {
    if (!isSaving) saveAndStart();
  });
  useEffect(() => {
    if (!isUnsaved) goOn();
  }, [isUnsaved]);

  return (
    <Dialog
      title="Unsaved Changes"
      text="You have unsaved changes. Would you like to save before creating a new canvas?"
      trouble={trouble}
      onCancel={onDone}
    >
      <Button testId="topbar-new-cancel" look="quiet" onClick={onDone}>
        Cancel
      </Button>
      <Button
        testId="topbar-new-discard"
        disabled={isSaving}
        onClick={() => {
          project.discardAndStartNew();
          onDone();
        }}
      >
        Discard
      </Button>
      <Button
        testId="topbar-new-save-and-new"
        look="primary"
        disabled={isSaving}
        onClick={saveAndStart}
      >
        {isSaving ? 'Saving…' : 'Save and New'}
      </Button>
    </Dialog>
  );
}
