/*
 * Shows one modal in two modes: asking for full access before a setup, or offering ways on from a
 * folder without Git. The mode picks the texts and artwork, while the optional props add sentences
 * and a third button. It keeps no state; the parent controls `open` and reacts to the callbacks.
 */
import { X } from 'lucide-react';
import { useId } from 'react';
import { projectGradientStyle } from '../identity/project-gradient';
import { AppModal, Button, IconButton } from '../kit';
import { SetupEnvironmentArtwork } from './setup-environment-artwork';
import './project-modals.css';

/**
 * The keys are also the permitted values of `mode`. The introduction for `missing-git` starts in
 * mid-sentence, because “The folder … ” is put before it, so that mode needs `folder`.
 */
const texts = {
  setup: {
    title: 'Setup with Full Access?',
    introduction:
      'Vostrel can edit, run commands, and use the internet to setup this project and show a preview. It can also access data outside this folder. So continue only if you trust it.',
    cancel: 'Not Now',
    confirm: 'Onboard Project',
  },
  'missing-git': {
    title: 'No Git repository found',
    introduction:
      'has no Git repository attached. Create a new project or select another folder to import.',
    cancel: 'Select another folder',
    confirm: 'Create new project',
  },
};

/**
 * Shared by the button and the sentence that quotes its label, so that both stay the same.
 */
const CREATE_REPOSITORY = 'Create a Git repository here';
const MOST_NAMES = 8;

/** Explains that a new repository would not include the files of repositories inside the folder. */
function describeInnerRepositories(names: readonly string[]): string {
  // Ten names give eight and “ and 2 more”; exactly eight give no addition.
  const others = names.length > MOST_NAMES ? ` and ${names.length - MOST_NAMES} more` : '';
  const nameList = names.slice(0, MOST_NAMES).join(', ') + others;
  // Any count but one takes the plural, including zero, so the caller skips an empty list.
  const [repositories, their, them] =
    names.length === 1 ? ['repository', 'its', 'it'] : ['repositories', 'their', 'one'];
  return `It contains the Git ${repositories} ${nameList}. A new repository here wouldn’t include ${their} files. To open ${them} as a project, select its folder.`;
}

interface SetupEnvironmentModalProps {
  open: boolean;
  mode: keyof typeof texts;
  /**
   * Runs for the close button and when the modal itself asks to close. It is separate from
   * `onCancel`, whose button can lead to another step.
   */
  onClose(): void;
  onCancel(): void;
  onConfirm(): void;
  folder?: string;
  /**
   * The path of the repository that contains the folder. The user can add that repository instead of creating a new
   * one.
   */
  repositoryAround?: string | null;
  /**
   * Needed together with `repositoryAround`, since the third button then calls this instead of
   * `onCreateRepository`.
   */
  onOpenRepository?(): void;
  /**
   * Mentioned only if `onCreateRepository` is given, because the sentence warns about creating a
   * repository here.
   */
  repositoriesInside?: readonly string[];
  /** Creates a repository in the folder. */
  onCreateRepository?(): void;
}

/** Asks the user how to continue with a chosen folder before it becomes a project. */
export function SetupEnvironmentModal({
  open,
  mode,
  onClose,
  onCancel,
  onConfirm,
  folder,
  repositoryAround,
  onOpenRepository,
  repositoriesInside = [],
  onCreateRepository,
}: SetupEnvironmentModalProps) {
  // Two of these modals can be mounted at once, so fixed element ids would clash and break the
  // labelling.
  const id = useId();
  const { title, introduction, cancel, confirm } = texts[mode];
  // `onCreateRepository` decides whether the third button exists, even when that button opens the
  // surrounding repository. The button then takes the prominent style and the confirm button
  // becomes an outline.
  return (
    <AppModal
      open={open}
      size="lg"
      className="setup-environment-modal"
      labelledBy={`${id}-title`}
      describedBy={`${id}-text`}
      onClose={onClose}
    >
      <div className="setup-artwork" style={projectGradientStyle(1)} aria-hidden="true">
        <SetupEnvironmentArtwork kind={mode} />
      </div>
      <IconButton
        icon={X}
        size={16}
        title="Close dialog"
        className="modal-close"
        onClick={onClose}
      />
      <header className="modal-header">
        <h2 id={`${id}-title`}>{title}</h2>
        <p id={`${id}-text`}>
          {folder && `The folder ${folder} `}
          {introduction}
          {onCreateRepository &&
            !repositoryAround &&
            ` To work in this folder, press “${CREATE_REPOSITORY}”.`}
          {repositoryAround && ` It belongs to the repository in ${repositoryAround}.`}
          {onCreateRepository &&
            repositoriesInside.length > 0 &&
            ` ${describeInnerRepositories(repositoriesInside)}`}
        </p>
      </header>
      <footer className="modal-footer">
        <Button variant="outline" onClick={onCancel}>
          {cancel}
        </Button>
        <Button variant={onCreateRepository ? 'outline' : 'default'} onClick={onConfirm}>
          {confirm}
        </Button>
        {onCreateRepository && (
          <Button onClick={repositoryAround ? onOpenRepository : onCreateRepository}>
            {repositoryAround ? 'Open the repository' : CREATE_REPOSITORY}
          </Button>
        )}
      </footer>
    </AppModal>
  );
}
