import { useState, useSyncExternalStore } from 'react';
import { Textarea } from '../../kit';
import { newTasks } from './new-tasks';
import { type NewTask, taskDrafts } from './task-drafts';

interface NewTaskFieldProps {
  projectId: string;
  onAdd(task: NewTask): Promise<void>;
  onClose(): void;
}

/** Takes one title after the other; a refused one comes back, with the reason. */
export function NewTaskField({ projectId, onAdd, onClose }: NewTaskFieldProps) {
  const title = useSyncExternalStore(taskDrafts.subscribe, () => taskDrafts.newTitle(projectId));
  const error = useSyncExternalStore(newTasks.subscribe, () => newTasks.refusalOf(projectId));
  const [isNew] = useState(!title);

  return (
    <div className="new-task">
      <Textarea
        // With a title from before it stands there by itself, while the user is elsewhere.
        autoFocus={isNew}
        rows={2}
        aria-label="Title of the new task"
        aria-invalid={error !== null}
        aria-describedby={error ? 'new-task-error' : undefined}
        placeholder="What is to be done?"
        value={title}
        onChange={({ target }) => newTasks.type(projectId, target.value)}
        onBlur={() => {
          if (!title) onClose();
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' && event.key !== 'Escape') return;
          event.preventDefault();
          event.stopPropagation();
          if (event.key === 'Enter') {
            newTasks.add(projectId, onAdd);
            return;
          }
          newTasks.type(projectId, '');
          onClose();
        }}
      />
      {error ? (
        <p id="new-task-error" role="alert" className="field__note" data-error>
          {error}
        </p>
      ) : (
        <p className="field__note">Enter adds it, Escape ends.</p>
      )}
    </div>
  );
}
