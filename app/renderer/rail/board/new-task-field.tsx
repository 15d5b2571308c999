import { useState } from 'react';
import { Textarea } from '../../kit';
import { isComposing } from '../../kit/is-composing';
import { failureText } from '../../services/cloud/errors/failure-text';

interface NewTaskFieldProps {
  onAdd(title: string): Promise<void>;
  onClose(): void;
}

/** Takes one title after the other; a refused one stays, with the reason. */
export function NewTaskField({ onAdd, onClose }: NewTaskFieldProps) {
  const [title, setTitle] = useState('');
  const [isAdding, setIsAdding] = useState(false);
  const [error, setError] = useState<string | null>(null);

  const add = async () => {
    if (!title.trim() || isAdding) return;
    setIsAdding(true);
    setError(null);
    try {
      await onAdd(title.trim());
      setTitle('');
    } catch (failure) {
      setError(failureText(failure, 'This task could not be added.'));
    }
    setIsAdding(false);
  };

  return (
    <div className="new-task">
      <Textarea
        autoFocus
        rows={2}
        aria-label="Title of the new task"
        aria-invalid={error !== null}
        aria-describedby={error ? 'new-task-error' : undefined}
        placeholder="What is to be done?"
        value={title}
        readOnly={isAdding}
        onChange={({ target }) => {
          setTitle(target.value);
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
          if (event.key === 'Enter') void add();
          else onClose();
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
