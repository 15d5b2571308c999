/*
 * Edits the title and description of a task together. Each change goes both to the component's
 * state, which the inputs show, and to taskDrafts, from which a later editor starts. The patch and
 * the conflict notes are derived again on each render, so they follow changes to the saved task
 * while the user types. Saving and cancelling are left to the parent, which also has to close the
 * editor.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Button, Input, Textarea } from '../../kit';
import { keepFieldFocusedOnDoubleClick } from '../../kit/ignore-second-press';
import type { Task, TaskPatch } from './task';
import { taskDrafts } from './task-drafts';
import {
  createTaskPatch,
  findConflictingText,
  getEditedOrSavedText,
  setEditedText,
  type TaskField,
} from './task-edit';

interface TaskEditorProps {
  task: Task;
  /** The field that the user clicked to edit it. Null if the editor opened automatically. */
  field: TaskField | null;
  isBusy: boolean;
  onSave(patch: TaskPatch): void;
  onCancel(): void;
}

/** Warns that saving would overwrite somebody else's change. */
function ConflictNote({ field, text }: { field: TaskField; text: string | null }) {
  // Null means no conflict, while an empty text means that the saved text was deleted, so the two
  // can't share one check.
  if (text === null) return null;
  return (
    <p role="status" className="field__note task-editor__overtaken">
      {text
        ? `Someone else has changed the ${field}. Saving will replace their text:`
        : `Someone else has deleted the ${field}. Saving will restore it.`}
      {text && <q>{text}</q>}
    </p>
  );
}

export function TaskEditor({ task, field, isBusy, onSave, onCancel }: TaskEditorProps) {
  const { displayId } = task;
  // The draft is read only when the editor is mounted. Later changes to the stored draft don't
  // reach this state.
  const [edit, setEdit] = useState(() => taskDrafts.edit(task) ?? {});
  const titleField = useRef<HTMLInputElement>(null);
  const descriptionField = useRef<HTMLTextAreaElement>(null);

  useEffect(() => {
    // If the editor was opened automatically, it must not take the focus from another element.
    if (!field && document.activeElement !== document.body) return;
    const focusedField = field === 'description' ? descriptionField.current : titleField.current;
    focusedField?.focus();
    // Puts the cursor at the end of the text with nothing selected.
    focusedField?.setSelectionRange(focusedField.value.length, focusedField.value.length);
    return keepFieldFocusedOnDoubleClick(focusedField);
  }, [field]);

  // Stores the draft at once instead of on closing, so that no typed text depends on an orderly
  // end.
  const type = (into: TaskField, text: string) => {
    const newEdit = setEditedText(edit, task, into, text);
    setEdit(newEdit);
    taskDrafts.keepEdit(task, newEdit);
  };
  // Contains both fields. One that the user hasn't edited takes the text that is saved now, so
  // somebody else's change to it is kept.
  const patch = createTaskPatch(edit, task);
  // A title of only spaces is trimmed to nothing and can't be saved.
  const canSave = patch.title !== '' && !isBusy;
  const save = () => {
    if (canSave) onSave(patch);
  };
  // Enter saves from the title, but the description needs Ctrl or Cmd with it, since Enter alone
  // starts a new line there. Handled keys stop here; otherwise, Escape would also reach the drawer
  // around the editor and close it.
  const handleKey = (event: KeyboardEvent, canSubmit: boolean) => {
    const isSave = event.key === 'Enter' && canSubmit;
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
        value={getEditedOrSavedText(edit, task, 'title')}
        disabled={isBusy}
        onChange={({ target }) => type('title', target.value)}
        onKeyDown={(event) => handleKey(event, true)}
      />
      <ConflictNote field="title" text={findConflictingText(edit, task, 'title')} />
      <Textarea
        ref={descriptionField}
        rows={4}
        aria-label={`Edit description for ${displayId}`}
        placeholder="Description"
        value={getEditedOrSavedText(edit, task, 'description')}
        disabled={isBusy}
        onChange={({ target }) => type('description', target.value)}
        onKeyDown={(event) => handleKey(event, event.metaKey || event.ctrlKey)}
      />
      <ConflictNote field="description" text={findConflictingText(edit, task, 'description')} />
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
