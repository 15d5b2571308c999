import { useState } from 'react';
import { Textarea } from '../../kit';
import { isComposing } from '../../kit/is-composing';
import { failureText } from '../../services/cloud/errors/failure-text';
import { taskDrafts } from './task-drafts';

interface NewTaskFieldProps {
  projectId: string;
  onAdd(title: string): Promise<void>;
  onClose(): void;
}

/** Takes one title after the other; a refused one stays, with the reason. */
export function NewTaskField({ projectId, onAdd, onClose }: NewTaskFieldProps) {
  const [begun] = useState(() => taskDrafts.newTitle(projectId));
  const [title, setTitle] = useState(begun);
  const [isAdding, setIsAdding] = useState(false);
  const [error, setError] = useState<string | null>(null);

  const type = (text: string) => {
    setTitle(text);
    taskDrafts.keepNewTitle(projectId, text);
  };
  const add = async () => {
    if (!title.trim() || isAdding) return;
    setIsAdding(true);
    setError(null);
    try {
      await onAdd(title.trim());
      type('');
    } catch (failure) {
      setError(failureText(failure, 'This task could not be added.'));
    }
    setIsAdding(false);
  };

  return (
    <div className="new-task">
      <Textarea
        // With a title from before it stands there by itself, while the user is elsewhere.
        autoFocus={!begun}
        rows={2}
        aria-label="Title of the new task"
        aria-invalid={error !== null}
        aria-describedby={error ? 'new-task-error' : undefined}
        placeholder="What is to be done?"
        value={title}
        readOnly={isAdding}
        onChange={({ target }) => {
          type(target.value);
          setError(null);
        }}
        onBlur={() => {
          if (!title.trim()) onClose();
        }}
        onKeyDown={(event) => {
          if (isComposing(event.nativeEvent)) return;
          if (event.key !== 'Enter' && event.key !== 'Escape') return;
          event.preventDefault();
          event.stopPropagation();
          if (event.key === 'Enter') {
            void add();
            return;
          }
          type('');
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
