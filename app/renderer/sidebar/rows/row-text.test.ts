import { expect, it } from 'vitest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { rowText } from './row-text';

const chat = (title: string | null, last_user_prompt_preview?: string): Conversation => ({
  id: 'c',
  title,
  project_id: null,
  status: 'active',
  last_user_prompt_preview,
});
const running = { isBusy: true, hasAttention: false };

it.each([
  ['its title, and that it runs', chat('Totals', 'Mend'), null, running, 'Totals', 'Mend', true],
  ['its first line until then', chat(null, 'Old'), 'Mend', running, 'Mend', 'Mend', false],
  ['new, with its last prompt', chat(null, 'Mend'), null, running, 'New chat', 'Mend', false],
  [
    'nothing but that a title comes',
    chat(null),
    null,
    running,
    'Generating title...',
    'No prompts yet',
    true,
  ],
  [
    'new while it rests',
    chat(null),
    null,
    { isBusy: false, hasAttention: false },
    'New chat',
    'No prompts yet',
    false,
  ],
  [
    'what wants its reader, not that it runs',
    chat('Totals'),
    null,
    { isBusy: true, hasAttention: true },
    'Totals',
    'No prompts yet',
    false,
  ],
])('a row says %s', (_, conversation, firstLine, state, title, preview, showsBusy) => {
  expect(rowText(conversation, firstLine, state)).toMatchObject({ title, preview, showsBusy });
});
