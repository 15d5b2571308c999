/*
 * Simulates a title edit during which the saved task changes, and checks both the resulting patch
 * and the conflict note's text.
 */
import { expect, it } from 'vitest';
import { createTaskPatch, findConflictingText, setEditedText } from './task-edit';

const before = { title: 'Read', description: null };

it.each([
  ['nothing', before, { title: 'Read all', description: null }, null],
  [
    'the description',
    { title: 'Read', description: 'By ann' },
    { title: 'Read all', description: 'By ann' },
    null,
  ],
  [
    'the title',
    { title: 'Write', description: null },
    { title: 'Read all', description: null },
    'Write',
  ],
  [
    'the title to the same text',
    { title: 'Read all', description: null },
    { title: 'Read all', description: null },
    null,
  ],
])(
  'if another user changes %s while the user is editing a task’s title, the edit conflicts only with a different title',
  (_, saved, patch, overtaken) => {
    // The first call records 'Read' as the starting text. The second sees the newly saved task but
    // must keep that record, or the conflict with 'Write' would go unnoticed.
    const edit = setEditedText(
      setEditedText({}, before, 'title', 'Read a'),
      saved,
      'title',
      'Read all ',
    );
    expect(createTaskPatch(edit, saved)).toEqual(patch);
    expect(findConflictingText(edit, saved, 'title')).toBe(overtaken);
  },
);
