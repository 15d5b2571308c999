import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Button, Input, Textarea } from '../../kit';
import { isComposing } from '../../kit/is-composing';
import type { TaskPatch } from './task';

export type TaskField = 'title' | 'description';

interface TaskEditorProps {
  displayId: string;
  initial: TaskPatch;
  /** The one that was chosen; null where the editor opens by itself. */
  field: TaskField | null;
  isBusy: boolean;
  onSave(patch: TaskPatch): void;
  onCancel(): void;
}

export function TaskEditor({
  displayId,
  initial,
  field,
  isBusy,
  onSave,
  onCancel,
}: TaskEditorProps) {
  const [title, setTitle] = useState(initial.title);
  const [description, setDescription] = useState(initial.description ?? '');
  const titleField = useRef<HTMLInputElement>(null);
  const descriptionField = useRef<HTMLTextAreaElement>(null);

  useEffect(() => {
    // Nobody is to be torn away from what he writes elsewhere.
    if (!field && document.activeElement !== document.body) return;
    const chosen = field === 'description' ? descriptionField.current : titleField.current;
    chosen?.focus();
    chosen?.setSelectionRange(chosen.value.length, chosen.value.length);
  }, [field]);

  const canSave = title.trim() !== '' && !isBusy;
  const save = () => {
    if (canSave) onSave({ title: title.trim(), description: description.trim() || null });
  };
  const answerKey = (event: KeyboardEvent, savesAt: boolean) => {
    if (isComposing(event.nativeEvent)) return;
    const isSave = event.key === 'Enter' && savesAt;
    if (!isSave && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    if (isSave) save();
    else onCancel();
  };

  return (
    <div className="task-editor">
      <Input
        ref={titleField}
        aria-label={`Edit title for ${displayId}`}
        value={title}
        disabled={isBusy}
        onChange={({ target }) => setTitle(target.value)}
        onKeyDown={(event) => answerKey(event, true)}
      />
      <Textarea
        ref={descriptionField}
        rows={4}
        aria-label={`Edit description for ${displayId}`}
        placeholder="Description"
        value={description}
        disabled={isBusy}
        onChange={({ target }) => setDescription(target.value)}
        onKeyDown={(event) => answerKey(event, event.metaKey || event.ctrlKey)}
      />
      <div className="task-editor__actions">
        <Button
          variant="ghost"
          size="sm"
          aria-label={`Cancel editing ${displayId}`}
          onClick={onCancel}
        >
          Cancel
        </Button>
        <Button size="sm" aria-label={`Save ${displayId}`} disabled={!canSave} onClick={save}>
          Save
        </Button>
      </div>
    </div>
  );
}
