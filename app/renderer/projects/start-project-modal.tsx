/*
 * Asks for a project name, creates the project and briefly shows its folder before closing.
 * `StartProjectModal` owns the phase, which goes from editing to submitting and then either to the
 * created path or back to editing. The form reports each change through `onPhaseChange` and gets
 * back only `isSubmitting`, which locks its controls. The name is validated while the user types
 * and once more on submission, and only then is the backup destination decided and `onCreate`
 * called.
 */
import { CircleCheck, Folder, LoaderCircle } from 'lucide-react';
import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import type { SourceStorageProvider } from '../../features/project-source/contract/custody';
import { normalizeProjectFolderName } from '../../shared/project-folder-name';
import { AppModal, Button, Icon, Input, ProgressBar } from '../kit';
import { CodeBackupField, useGitHostSelection } from './code-backup-field';
import { findProjectNameError, useProjectNameValidation } from './use-project-name-validation';
import './project-modals.css';

/**
 * How long the success message stays before the dialog closes itself, in milliseconds.
 */
const SUCCESS_MS = 900;
/**
 * Serves only the preview in the form. After creation, the dialog shows the path that `onCreate`
 * returned.
 */
const PROJECTS_FOLDER = '~/vostrel-projects';

interface StartProjectModalProps {
  open: boolean;
  /**
   * The name that was already taken in the last attempt, if any. The dialog opens with this name, so that the user can
   * change it.
   */
  triedName?: string | undefined;
  /**
   * While this is true, the submit button is disabled, but the name can already be typed.
   */
  desktopSetupPending?: boolean;
  /**
   * Also called after a successful creation, once the success message has been shown, so it has to
   * mean “close” and not “undo”.
   */
  onCancel(): void;
  /** Creates the project. Returns the path of its folder, or null if that failed. */
  onCreate(name: string, destination: SourceStorageProvider | null): Promise<string | null>;
}

function PathPreview({ path }: { path: string }) {
  // In `~/vostrel-projects/shop` the last slash has index 18, so the name starts at 19 and the
  // slash stays with the folder part. Without any slash, -1 + 1 gives 0 and the whole path counts
  // as the name.
  const nameStart = path.lastIndexOf('/') + 1;
  return (
    <p className="start-project__path">
      <Icon icon={Folder} size={14} />
      <span>
        <span>{path.slice(0, nameStart)}</span>
        {path.slice(nameStart)}
      </span>
    </p>
  );
}

/**
 * The object form means that the project exists. It carries the path, so the success message can't
 * be shown without one.
 */
type Phase = 'editing' | 'submitting' | { createdPath: string };

function NewProjectForm({
  titleId,
  triedName = '',
  desktopSetupPending = false,
  isSubmitting,
  onPhaseChange,
  onCancel,
  onCreate,
}: Omit<StartProjectModalProps, 'open'> & {
  titleId: string;
  isSubmitting: boolean;
  onPhaseChange(phase: Phase): void;
}) {
  // `triedName` is only the initial value. A different one takes effect when the form is mounted
  // again under a new key.
  const [name, setName] = useState(triedName);
  const [wasSubmitted, setWasSubmitted] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const fieldId = useId();
  const { error, isPending } = useProjectNameValidation(name);
  // `decide` is kept for the submission, and the rest of the selection goes to `CodeBackupField`
  // as props.
  const { decide, ...backup } = useGitHostSelection();
  // Holds back the error for a blank name until the first submission, so that a newly opened form
  // doesn't begin with a complaint.
  const shownError = wasSubmitted || name.trim() ? error : null;
  // A blank or rejected name previews as `my_project`. While a new name is being checked, `error`
  // still belongs to the previous one, so the preview can lag briefly behind the field.
  const folder = name.trim() && !error ? normalizeProjectFolderName(name) : 'my_project';

  // Focuses the field on opening, and again when a failed creation makes it editable. During
  // submission the input is disabled and can't take the focus. After a success `isSubmitting`
  // stays true, so the hidden form doesn't grab the focus either.
  useEffect(() => {
    if (isSubmitting) return;
    const frame = requestAnimationFrame(() => field.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, [isSubmitting]);

  // Gives null both for an invalid name and for a failed creation, so `submit` returns to editing
  // in either case. The destination is decided only after the name has passed.
  const create = async () => {
    // Validates the name again, because the user can press Enter before the check of the typed name has finished.
    const nameError = await findProjectNameError(name);
    if (nameError) return null;
    const destination = await decide();
    return onCreate(name.trim(), destination);
  };
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // A second submit event during the first one could otherwise start another creation.
    if (isSubmitting) return;
    setWasSubmitted(true);
    onPhaseChange('submitting');
    const createdPath = await create();
    onPhaseChange(createdPath ? { createdPath } : 'editing');
  };

  return (
    <form aria-busy={isSubmitting} onSubmit={(event) => void submit(event)}>
      <header className="modal-header">
        <h2 id={titleId}>Start a new project</h2>
        <p>Vostrel creates a local folder to keep your project organized.</p>
      </header>
      <div className="start-project__field">
        <label htmlFor={fieldId}>Project name</label>
        <Input
          id={fieldId}
          ref={field}
          value={name}
          placeholder="My project"
          autoComplete="off"
          spellCheck={false}
          disabled={isSubmitting}
          aria-invalid={shownError ? true : undefined}
          aria-describedby={`${fieldId}-note`}
          onChange={(event) => setName(event.target.value)}
        />
        <p id={`${fieldId}-note`} className="start-project__error" aria-live="polite">
          {shownError}
        </p>
      </div>
      {desktopSetupPending && (
        <p className="start-project__field" role="status">
          Finishing desktop setup. You can create this project when it’s ready.
        </p>
      )}
      <div className="start-project__field">
        <span>Project folder</span>
        <PathPreview path={`${PROJECTS_FOLDER}/${folder}`} />
      </div>
      <CodeBackupField {...backup} disabled={isSubmitting} />
      {isSubmitting && <ProgressBar aria-label="Creating the project" />}
      <footer className="modal-footer">
        <Button variant="outline" disabled={isSubmitting} onClick={onCancel}>
          Cancel
        </Button>
        <Button
          type="submit"
          disabled={isSubmitting || (error !== null && !isPending) || desktopSetupPending}
        >
          {isSubmitting && <Icon icon={LoaderCircle} className="is-spinning" />}
          {isSubmitting ? 'Creating…' : 'Create Project'}
        </Button>
      </footer>
    </form>
  );
}

/** A dialog that asks for the name of a new project. The form is reset each time it opens. */
export function StartProjectModal({ open, onCancel, ...form }: StartProjectModalProps) {
  const [phase, setPhase] = useState<Phase>('editing');
  // The count becomes the form's key, so each change of `open` mounts a new form with fresh state.
  const [opening, setOpening] = useState({ open, count: 0 });
  // Compares during rendering instead of in an effect, so that React restarts with the new state
  // before the old form is shown. Starting closed at 0, opening gives 1, closing 2 and reopening
  // 3. The phase is reset only on opening, so that closing doesn't swap the success message for
  // the form.
  if (open !== opening.open) {
    setOpening({ open, count: opening.count + 1 });
    if (open) setPhase('editing');
  }
  // Both headings are in the document after a success, because the form stays mounted, so each
  // needs its own ID.
  const titleId = useId();
  const createdTitleId = useId();
  const isCreated = typeof phase === 'object';
  // Closing the dialog early clears the timer. A new `onCancel` function restarts it, so a caller
  // that renders often should pass a stable one.
  useEffect(() => {
    if (!open || !isCreated) return;
    const timer = setTimeout(onCancel, SUCCESS_MS);
    return () => clearTimeout(timer);
  }, [open, isCreated, onCancel]);

  return (
    <AppModal
      open={open}
      size="md"
      className="app-modal--invite start-project-modal"
      labelledBy={isCreated ? createdTitleId : titleId}
      onClose={phase === 'editing' ? onCancel : undefined}
    >
      {/* The form stays in the dialog, but invisible, so that the dialog keeps its size. */}
      <NewProjectForm
        key={opening.count}
        titleId={titleId}
        isSubmitting={phase !== 'editing'}
        onPhaseChange={setPhase}
        onCancel={onCancel}
        {...form}
      />
      {isCreated && (
        <div className="start-project__success" role="status">
          <Icon icon={CircleCheck} size={24} />
          <h2 id={createdTitleId}>Project created</h2>
          <p>Your local folder is ready.</p>
          <PathPreview path={phase.createdPath} />
        </div>
      )}
    </AppModal>
  );
}
