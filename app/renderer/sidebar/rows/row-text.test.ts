/*
 * Checks the title, preview and busy state that `getChatRowText` derives from a chat. The cases
 * cover which prompt takes precedence, when a prompt would only repeat the title, and which status
 * text then replaces it.
 */
import { expect, it } from 'vitest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getChatRowText } from './row-text';

/**
 * Has neither timestamps nor, unless given, a last prompt. Cases that expect a time add one
 * themselves.
 */
const chat = (title: string | null, last_user_prompt_preview?: string): Conversation => ({
  id: 'c',
  title,
  project_id: null,
  status: 'active',
  last_user_prompt_preview,
});
const running = { isBusy: true, hasAttention: false };

// Each case lists its name, the chat, the first prompt, the state, and then the expected title,
// preview and `showsBusy`. In the shortened title 'Mend the…', the ellipsis is dropped before
// comparing, and 'Mend the totals' begins with the rest, so the time is shown. For 'Mend the
// totals and add a test', the 15 characters of the title are cut off and the remainder is trimmed.
// The times are matched loosely, because their format depends on the locale.
it.each([
  [
    'the title and the last prompt while the chat is running',
    chat('Totals', 'Mend'),
    null,
    running,
    'Totals',
    'Mend',
    true,
  ],
  [
    'the first prompt instead of a missing title, without repeating it',
    chat(null, 'Old'),
    'Mend',
    running,
    'Mend',
    'Working on it…',
    false,
  ],
  [
    'the time instead of a prompt that the shortened title already contains',
    { ...chat('Mend the…', 'Mend the totals'), updated_at: '2026-03-05T12:00:00' },
    null,
    { isBusy: false, hasAttention: false },
    'Mend the…',
    expect.stringMatching(/^Updated .*5/),
    false,
  ],
  [
    'the rest of a prompt whose beginning is the title',
    chat('Mend the totals', 'Mend the totals and add a test'),
    null,
    { isBusy: false, hasAttention: false },
    'Mend the totals',
    'and add a test',
    false,
  ],
  [
    'the prompt without Markdown syntax',
    chat('snake_case', '- snake_case\n- **and** [the guide](docs/guide.md)'),
    null,
    { isBusy: false, hasAttention: false },
    'snake_case',
    'and the guide',
    false,
  ],
  [
    'a default title and the last prompt',
    chat(null, 'Mend'),
    null,
    running,
    'New chat',
    'Mend',
    false,
  ],
  [
    'that a title is being generated if there is no prompt yet',
    chat(null),
    null,
    running,
    'Generating title...',
    'Working on it…',
    true,
  ],
  [
    'a default title for an idle chat without prompts',
    chat(null),
    null,
    { isBusy: false, hasAttention: false },
    'New chat',
    'No prompts yet',
    false,
  ],
  [
    'the time if the last prompt consisted only of files',
    { ...chat('Totals', ''), last_message_at: '2026-03-05T12:00:00' },
    null,
    { isBusy: false, hasAttention: false },
    'Totals',
    expect.stringMatching(/^Updated .*5/),
    false,
  ],
  [
    'that the agent waits for an answer, instead of the running state',
    chat('Totals'),
    null,
    { isBusy: true, hasAttention: true },
    'Totals',
    'Waiting for your answer',
    false,
  ],
  [
    'that the agent waits for permission from someone on another computer',
    chat('Totals'),
    null,
    { ...running, awaitsPermission: true },
    'Totals',
    'Waiting for permission',
    true,
  ],
])('getChatRowText shows %s', (_, conversation, firstLine, state, title, preview, showsBusy) => {
  // Compares only these three fields, so `isGeneratingTitle` is tested just indirectly, through
  // the title 'Generating title...'.
  expect(getChatRowText(conversation, firstLine, state)).toMatchObject({
    title,
    preview,
    showsBusy,
  });
});
