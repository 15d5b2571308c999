import type { Task, TaskPatch } from './task';

export type TaskField = 'title' | 'description';

/** The unsaved text of a field, and the saved text that the field contained when the user began to edit it. */
interface TypedText {
  text: string;
  from: string;
}

/** The unsaved changes of a task. Fields that the user hasn't edited are missing. */
export type TaskEdit = Partial<Record<TaskField, TypedText>>;

type SavedTexts = Pick<Task, TaskField>;

const savedText = (task: SavedTexts, field: TaskField) => task[field] ?? '';

export const getEditedOrSavedText = (edit: TaskEdit, task: SavedTexts, field: TaskField): string =>
  edit[field]?.text ?? savedText(task, field);

export const setEditedText = (
  edit: TaskEdit,
  task: SavedTexts,
  field: TaskField,
  text: string,
): TaskEdit => ({
  ...edit,
  [field]: { text, from: edit[field]?.from ?? savedText(task, field) },
});

/**
 * Checks whether someone else has changed the field's saved text since the user began to edit, so that saving the edit
 * doesn't overwrite that change. Returns the changed text, or null if there is no conflict.
 */
export function findConflictingText(
  edit: TaskEdit,
  task: SavedTexts,
  field: TaskField,
): string | null {
  const typed = edit[field];
  const saved = savedText(task, field);
  return typed && typed.from !== saved && typed.text.trim() !== saved ? saved : null;
}

export const createTaskPatch = (edit: TaskEdit, task: SavedTexts): TaskPatch => ({
  title: getEditedOrSavedText(edit, task, 'title').trim(),
  description: getEditedOrSavedText(edit, task, 'description').trim() || null,
});
