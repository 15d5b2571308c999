/*
 * Shows a modal form for the name of a UI library, where an empty field stands for the default.
 * The dialog holds the saving flag because its frame and the form both depend on it: the form
 * reports when a save starts and ends, and meanwhile the frame offers no way to close. The form
 * holds the typed name and the last error. The promise from onConfirm decides whether the dialog
 * closes or shows an error.
 */
import { X } from 'lucide-react';
import { type FormEvent, useId, useState } from 'react';
import { AppModal, Button, ErrorBanner, Field, IconButton, Input } from '../../kit';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import './ui-library-dialog.css';

const LONGEST_NAME = 120;

interface UiLibraryDialogProps {
  open: boolean;
  onClose(): void;
  currentChoice: string | null;
  requestText: string;
  onConfirm(library: string | null): Promise<void>;
}

interface LibraryFormProps extends Omit<UiLibraryDialogProps, 'open'> {
  /**
   * Prefix for the element IDs of the heading and the text. The modal builds the same IDs for its
   * label and description, so the suffixes must match.
   */
  id: string;
  isSaving: boolean;
  onSavingChange(isSaving: boolean): void;
}

function LibraryForm({
  id,
  currentChoice,
  requestText,
  isSaving,
  onSavingChange,
  onConfirm,
  onClose,
}: LibraryFormProps) {
  // The current choice is only the initial value. If it changes while the form is mounted, the
  // typed name stays.
  const [library, setLibrary] = useState(currentChoice ?? '');
  const [error, setError] = useState<string | null>(null);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // A submit during a save is ignored, so that the choice isn't sent twice.
    if (isSaving) return;
    onSavingChange(true);
    setError(null);
    try {
      // " Vue " is passed on as "Vue". Spaces alone become null, like an empty field.
      await onConfirm(library.trim() || null);
      onClose();
    } catch (cause) {
      setError(getFailureMessage(cause, 'Could not save the UI library choice.'));
    }
    // Reached after success and failure alike, because the error is caught above. Without this,
    // the dialog would stay locked after a failed save.
    onSavingChange(false);
  };
  return (
    <form onSubmit={(event) => void submit(event)}>
      <header className="modal-header">
        <h2 id={`${id}-title`}>Choose the UI library</h2>
        <p id={`${id}-text`}>
          Choose a library named in your request, or leave this empty to use shadcn. Your choice
          applies to the next build and keeps existing files.
        </p>
      </header>
      <div className="ui-library-dialog__body">
        <Field label="Library or stack">
          <Input
            value={library}
            maxLength={LONGEST_NAME}
            placeholder="For example, Vue"
            disabled={isSaving}
            onChange={(event) => setLibrary(event.target.value)}
          />
        </Field>
        <p>Based on your latest request:</p>
        <blockquote>{requestText}</blockquote>
        {error && <ErrorBanner title="UI library was not changed" description={error} />}
      </div>
      <footer className="modal-footer">
        <Button variant="outline" disabled={isSaving} onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" disabled={isSaving}>
          {isSaving ? 'Saving…' : 'Confirm choice'}
        </Button>
      </footer>
    </form>
  );
}

/** A dialog that asks for the UI library. It can't be closed while the choice is being saved. */
export function UiLibraryDialog({ open, onClose, ...form }: UiLibraryDialogProps) {
  const id = useId();
  const [isSaving, setIsSaving] = useState(false);
  return (
    <AppModal
      open={open}
      labelledBy={`${id}-title`}
      describedBy={`${id}-text`}
      onClose={isSaving ? undefined : onClose}
    >
      {!isSaving && (
        <IconButton icon={X} size={16} title="Close" className="modal-close" onClick={onClose} />
      )}
      <LibraryForm
        id={id}
        isSaving={isSaving}
        onSavingChange={setIsSaving}
        onClose={onClose}
        {...form}
      />
    </AppModal>
  );
}
