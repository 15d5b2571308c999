/*
 * Edits the title draft of a project. The draft lives in `taskDrafts` and not in the component, so
 * text that a refused task puts back shows up here by itself. Typing goes through
 * `newTaskQueue.type`, which also clears the error. Enter hands the draft to the queue and leaves
 * the field open for the next title.
 */
import { useState, useSyncExternalStore } from 'react';
import { Textarea } from '../../kit';
import { newTaskQueue } from './new-task-queue';
import { type NewTask, taskDrafts } from './task-drafts';

interface NewTaskFieldProps {
  projectId: string;
  onAdd(task: NewTask): Promise<void>;
  onClose(): void;
}

/** A field for the titles of new tasks. If a task can't be added, its title reappears in the field, with an error. */
export function NewTaskField({ projectId, onAdd, onClose }: NewTaskFieldProps) {
  const title = useSyncExternalStore(taskDrafts.subscribe, () => taskDrafts.getNewTitle(projectId));
  const error = useSyncExternalStore(newTaskQueue.subscribe, () =>
    newTaskQueue.getRefusal(projectId),
  );
  // Fixed at the first render: a field that opens with a kept title doesn't take the focus.
  const [isNew] = useState(!title);

  return (
    <div className="new-task">
      <Textarea
        autoFocus={isNew}
        rows={2}
        aria-label="Title of the new task"
        aria-invalid={error !== null}
        aria-describedby={error ? 'new-task-error' : undefined}
        placeholder="What needs to be done?"
        value={title}
        onChange={({ target }) => newTaskQueue.type(projectId, target.value)}
        onBlur={() => {
          if (!title) onClose();
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' && event.key !== 'Escape') return;
          event.preventDefault();
          event.stopPropagation();
          if (event.key === 'Enter') {
            newTaskQueue.add(projectId, onAdd);
            return;
          }
          // Escape discards the draft, and with it the error, before closing; otherwise the text
          // would be back the next time.
          newTaskQueue.type(projectId, '');
          onClose();
        }}
      />
      {error ? (
        <p id="new-task-error" role="alert" className="field__note" data-error>
          {error}
        </p>
      ) : (
        <p className="field__note">Press Enter to add, Escape to cancel.</p>
      )}
    </div>
  );
}
