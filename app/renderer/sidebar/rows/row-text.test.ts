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
  [
    'its first line until then, once',
    chat(null, 'Old'),
    'Mend',
    running,
    'Mend',
    'Working on it…',
    false,
  ],
  [
    'its prompt once, also when the title is cut',
    { ...chat('Mend the…', 'Mend the totals'), updated_at: '2026-03-05T12:00:00' },
    null,
    { isBusy: false, hasAttention: false },
    'Mend the…',
    expect.stringMatching(/^Updated .*5/),
    false,
  ],
  [
    'its prompt on two lines',
    chat('Mend the totals', 'Mend the totals and add a test'),
    null,
    { isBusy: false, hasAttention: false },
    'Mend the totals',
    'and add a test',
    false,
  ],
  [
    'its prompt without the marks of markdown',
    chat('snake_case', '- snake_case\n- **and** [the guide](docs/guide.md)'),
    null,
    { isBusy: false, hasAttention: false },
    'snake_case',
    'and the guide',
    false,
  ],
  ['new, with its last prompt', chat(null, 'Mend'), null, running, 'New chat', 'Mend', false],
  [
    'nothing but that a title comes',
    chat(null),
    null,
    running,
    'Generating title...',
    'Working on it…',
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
    'when files alone were sent',
    { ...chat('Totals', ''), last_message_at: '2026-03-05T12:00:00' },
    null,
    { isBusy: false, hasAttention: false },
    'Totals',
    expect.stringMatching(/^Updated .*5/),
    false,
  ],
  [
    'what wants its reader, not that it runs',
    chat('Totals'),
    null,
    { isBusy: true, hasAttention: true },
    'Totals',
    'Waits for your answer',
    false,
  ],
  [
    'that it waits for somebody at another computer',
    chat('Totals'),
    null,
    { ...running, awaitsPermission: true },
    'Totals',
    'Waits for permission',
    true,
  ],
])('a row says %s', (_, conversation, firstLine, state, title, preview, showsBusy) => {
  expect(rowText(conversation, firstLine, state)).toMatchObject({ title, preview, showsBusy });
});
