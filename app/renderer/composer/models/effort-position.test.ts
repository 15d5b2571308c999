/*
 * Checks the slider index and the spoken label for different lists of efforts and choices.
 */
import { expect, it } from 'vitest';
import { describeReasoningEffort } from './effort-position';

const EFFORTS = ['low', 'medium', 'high'];

// For “tiny”, the search in the list gives -1, which is raised to index 0, while the text still
// names the chosen effort rather than the one at that index.
it.each([
  ['the default effort if none is chosen', EFFORTS, undefined, 1, 'Medium'],
  ['the highest effort as the maximum', EFFORTS, 'high', 2, 'High · Max'],
  [
    'an effort that is called “Max” without repeating the word',
    [...EFFORTS, 'max'],
    'max',
    3,
    'Max',
  ],
  ['the only effort without calling it the maximum', ['medium'], undefined, 0, 'Medium'],
  ['an effort that the model no longer offers', EFFORTS, 'tiny', 0, 'tiny'],
])(
  'the setting for the reasoning effort shows %s',
  (_case, reasoning_efforts, chosen, index, spoken) => {
    const model = { reasoning_efforts, default_effort: 'medium' };
    expect(describeReasoningEffort(model, chosen)).toMatchObject({ index, spoken });
  },
);
