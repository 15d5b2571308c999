import { useCallback, useEffect, useRef, useState } from 'react';
import { Textarea } from '../../kit';
import { isComposing } from '../../kit/is-composing';
import { failureText } from '../../services/cloud/errors/failure-text';
import { taskDrafts } from './task-drafts';

interface NewTaskFieldProps {
  projectId: string;
  onAdd(title: string): Promise<void>;
  onClose(): void;
}

/** Titles on their way, by project, until a field has shown what became of them. */
const additions = new Map<string, Promise<void>>();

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
  const isShown = useRef(false);
  const follow = useCallback(
    async (addition: Promise<void>) => {
      setIsAdding(true);
      const refusal = await addition.then(
        () => null,
        (failure) => failureText(failure, 'This task could not be added.'),
      );
      if (!isShown.current) return;
      additions.delete(projectId);
      if (refusal === null) setTitle('');
      setError(refusal);
      setIsAdding(false);
    },
    [projectId],
  );
  useEffect(() => {
    isShown.current = true;
    const addition = additions.get(projectId);
    if (addition) void follow(addition);
    return () => {
      isShown.current = false;
    };
  }, [projectId, follow]);

  const add = () => {
    if (!title.trim() || isAdding) return;
    setError(null);
    const addition = onAdd(title.trim()).then(() => taskDrafts.keepNewTitle(projectId, ''));
    additions.set(projectId, addition);
    void follow(addition);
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
            add();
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
