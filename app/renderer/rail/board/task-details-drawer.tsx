/*
 * Shows one task and reports what the user wants to do with it through callbacks, without changing
 * the task itself. The body switches between two buttons with the task's texts and a TaskEditor.
 * Two things open the editor: the field that the user clicked, kept in this component, and an
 * unsaved draft, kept in taskDrafts. Because the buttons and the editor replace each other,
 * effects move the keyboard focus when the drawer appears and after editing ends.
 */
import { Check, ChevronUp, X } from 'lucide-react';
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { BusyRing } from '../../identity/busy-ring';
import {
  Badge,
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Icon,
  keepToastsAbove,
  ShortcutTooltip,
} from '../../kit';
import {
  TASK_STATUSES,
  type Task,
  type TaskImplementationRef,
  type TaskPatch,
  type TaskStatus,
} from './task';
import { taskDrafts } from './task-drafts';
import type { TaskField } from './task-edit';
import { TaskEditor } from './task-editor';
import { TaskStatusIcon, taskStatusLabels } from './task-status';

interface TaskDetailsDrawerProps {
  elementId: string;
  task: Task;
  isBusy: boolean;
  onClose(): void;
  onArchive(): void;
  onMove(status: TaskStatus): void;
  onUpdate(patch: TaskPatch): void;
}

/**
 * Only addresses with http or https become links, in upper or lower case. Null and other schemes,
 * such as `javascript:`, give false, so they never end up in an href.
 */
const isWebAddress = (url: string | null): url is string => /^https?:\/\//i.test(url ?? '');

/**
 * The number is shown even without a usable address, but then it isn't a link.
 */
function PullRequestBadge({ reference }: { reference: TaskImplementationRef }) {
  const { number, url, title } = reference;
  const badge = <Badge title={title ?? undefined}>#{number}</Badge>;
  if (!isWebAddress(url)) return badge;
  return (
    <a href={url} target="_blank" rel="noreferrer">
      {badge}
    </a>
  );
}

/** The details of a task, where the user can edit, move and archive it. */
export function TaskDetailsDrawer({
  elementId,
  task,
  isBusy,
  onClose,
  onArchive,
  onMove,
  onUpdate,
}: TaskDetailsDrawerProps) {
  const { displayId, title, description, status, acceptanceCriteria, implementationRefs } = task;
  const closeButton = useRef<HTMLButtonElement>(null);
  // The buttons that show the title and the description, by field. React sets an entry to null
  // when the editor replaces its button.
  const textButtons = useRef<Partial<Record<TaskField, HTMLButtonElement | null>>>({});
  const [field, setField] = useState<TaskField | null>(null);
  // The snapshot must be a plain boolean. taskDrafts.edit parses the stored JSON anew on each
  // call, and React would take each new object for a change and render again without end.
  const hasUnsavedText = useSyncExternalStore(
    taskDrafts.subscribe,
    () => taskDrafts.edit(task) !== null,
  );
  // Also opens the editor if there is unsaved text. This is the case if the edit was interrupted or couldn't be saved.
  const isEditing = field !== null || (hasUnsavedText && !isBusy);

  // Runs only when the drawer is mounted. If the focus is on the board, it moves to the close
  // button, so that the keyboard user continues inside the drawer. If the user is working
  // elsewhere, the focus stays there.
  useEffect(() => {
    const board = closeButton.current?.closest('.tasks-board');
    if (board?.contains(document.activeElement))
      closeButton.current?.focus({ preventScroll: true });
  }, []);

  // The field whose editor was just closed. The button that shows the field's text gets the focus afterwards.
  const editedField = useRef<TaskField | null>(null);
  // Remembers the field during editing and returns the focus once the editor is gone. It waits
  // until the task is no longer busy, because the buttons are disabled until then and can't be
  // focused. For example, after the description is clicked and saved, `field` is null, but the ref
  // still holds 'description' until its button has been handled.
  useEffect(() => {
    // An editor that opened by itself has no clicked field and starts in the title.
    if (isEditing) editedField.current = field ?? 'title';
    if (isEditing || isBusy || !editedField.current) return;
    // The focus falls back to the body when the focused input is removed. Any other active element
    // means that the user has moved on, so the focus is left alone.
    if (document.activeElement === document.body) {
      textButtons.current[editedField.current]?.focus({ preventScroll: true });
    }
    // Without this reset, a later change of the busy state could move the focus again.
    editedField.current = null;
  }, [isEditing, isBusy, field]);

  return (
    <section
      id={elementId}
      className="task-drawer"
      aria-label={`Details for ${displayId}`}
      data-testid="task-details-drawer"
      onKeyDown={(event) => {
        // An Escape that an inner element has already handled, for example to cancel the editor,
        // must not close the drawer too.
        if (event.key !== 'Escape' || event.defaultPrevented) return;
        event.preventDefault();
        event.stopPropagation();
        onClose();
      }}
    >
      <header>
        <span className="task-id">{displayId}</span>
        <span className="task-drawer__status">
          <TaskStatusIcon status={status} />
          {taskStatusLabels[status]}
          {isBusy && <BusyRing />}
        </span>
        <ShortcutTooltip label="Close task details">
          <Button
            ref={closeButton}
            variant="ghost"
            size="icon-sm"
            className="icon-button"
            aria-label="Close task details"
            onClick={onClose}
          >
            <Icon icon={X} />
          </Button>
        </ShortcutTooltip>
      </header>
      <div className="task-drawer__body">
        {isEditing ? (
          <TaskEditor
            task={task}
            field={field}
            isBusy={isBusy}
            onSave={(patch) => {
              // The draft isn't removed here. As long as it exists, the editor opens again when
              // the task is no longer busy, with the user's text still in it.
              setField(null);
              onUpdate(patch);
            }}
            onCancel={() => {
              // Both steps are needed: with the draft still stored, the editor would stay open
              // even though no field is selected.
              taskDrafts.keepEdit(task, null);
              setField(null);
            }}
          />
        ) : (
          <>
            <button
              ref={(button) => {
                textButtons.current.title = button;
              }}
              type="button"
              className="task-drawer__title"
              disabled={isBusy}
              onClick={() => setField('title')}
            >
              {title}
            </button>
            <button
              ref={(button) => {
                textButtons.current.description = button;
              }}
              type="button"
              className="task-drawer__description"
              disabled={isBusy}
              onClick={() => setField('description')}
            >
              {description ?? 'No description'}
            </button>
          </>
        )}
        {acceptanceCriteria.length > 0 && (
          <>
            <h4>Acceptance Criteria</h4>
            <ul className="task-criteria">
              {acceptanceCriteria.map((criterion, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: two criteria can have the same text
                <li key={index}>
                  <Icon icon={Check} />
                  {criterion}
                </li>
              ))}
            </ul>
          </>
        )}
        {implementationRefs.length > 0 && (
          <>
            <h4>Pull Requests</h4>
            <div className="task-pull-requests">
              {implementationRefs.map((reference) => (
                <PullRequestBadge
                  key={`${reference.provider}/${reference.repositoryFullName}/${reference.number}`}
                  reference={reference}
                />
              ))}
            </div>
            {implementationRefs.some(({ merged }) => !merged) && (
              <p className="task-pull-requests__note">
                Merging the pull request moves this task to “Done”.
              </p>
            )}
          </>
        )}
      </div>
      <footer ref={keepToastsAbove}>
        <DropdownMenu>
          <DropdownMenuTrigger asChild disabled={isBusy}>
            <Button variant="outline" size="sm" disabled={isBusy}>
              Move to
              <Icon icon={ChevronUp} size={12} />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent side="top" align="start" aria-label={`Move ${displayId} to`}>
            {TASK_STATUSES.filter((target) => target !== status).map((target) => (
              <DropdownMenuItem key={target} onSelect={() => onMove(target)}>
                <TaskStatusIcon status={target} />
                {taskStatusLabels[target]}
              </DropdownMenuItem>
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
        <Button variant="ghost" size="sm" disabled={isBusy} onClick={onArchive}>
          Archive
        </Button>
      </footer>
    </section>
  );
}
