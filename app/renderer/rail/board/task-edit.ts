import type { Task, TaskPatch } from './task';

export type TaskField = 'title' | 'description';

/** A field that somebody types into, and what was saved there when he began. */
interface TypedText {
  text: string;
  from: string;
}

/** Only the fields that were typed into: the others follow what is saved. */
export type TaskEdit = Partial<Record<TaskField, TypedText>>;

type SavedTexts = Pick<Task, TaskField>;

const savedText = (task: SavedTexts, field: TaskField) => task[field] ?? '';

export const textIn = (edit: TaskEdit, task: SavedTexts, field: TaskField): string =>
  edit[field]?.text ?? savedText(task, field);

export const typeInto = (
  edit: TaskEdit,
  task: SavedTexts,
  field: TaskField,
  text: string,
): TaskEdit => ({
  ...edit,
  [field]: { text, from: edit[field]?.from ?? savedText(task, field) },
});

/** What others have saved meanwhile in a field, and saving would replace; else null. */
export function overtakenBy(edit: TaskEdit, task: SavedTexts, field: TaskField): string | null {
  const typed = edit[field];
  const saved = savedText(task, field);
  return typed && typed.from !== saved && typed.text.trim() !== saved ? saved : null;
}

export const patchOf = (edit: TaskEdit, task: SavedTexts): TaskPatch => ({
  title: textIn(edit, task, 'title').trim(),
  description: textIn(edit, task, 'description').trim() || null,
});
