/*
 * Prompts are stored as if they were about to be sent, and recovery then runs on the same
 * account's kept texts, which stands for a restart after a crash. `leave` plays the part of the
 * chat page, and `recover` that of the next start. Each test has an account ID of its own, so that
 * its texts stay apart from those of the others.
 */
import { expect, it } from 'vitest';
import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { composerDraftScopeKey } from '../../services/navigation/chat-session-key';
import type { ContextPill } from '../pills/context-pill';
import { recoverOutgoingPrompts, storeOutgoingPrompt } from './outgoing-prompt';
import { createPromptDraft } from './prompt-draft';
import type { PromptAttachment, SubmissionInputs } from './submission-inputs';

/**
 * Has no `attachment_id`, so the stored record gets `lacksFiles: true`, and recovery must turn the
 * prompt back into a draft.
 */
const file = { _localId: '1', filename: 'a.txt', size: 1, mime_type: '', status: 'ready' } as const;

function leave(
  accountId: string,
  conversationId: string | null,
  files: PromptAttachment[] = [],
  contextItems: ContextPill[] = [],
) {
  const inputs = { attachments: { list: () => files } } as unknown as SubmissionInputs;
  const options = { includeComposerAttachments: true, contextItems };
  const draft = createPromptDraft('Build it', options, inputs);
  const scopeKey = composerDraftScopeKey('p', conversationId);
  const chat = { accountId, conversationId, scopeKey, newestSequence: 4 };
  return { draft, leaving: storeOutgoingPrompt(draft, chat) };
}

/**
 * Restores the texts that the user had typed before a crash. Returns the drafts, and the IDs of the chats with prompts
 * that still have to be sent.
 */
function recover(accountId: string) {
  recoverOutgoingPrompts(accountId);
  const kept = getUnsentTexts(accountId);
  // Recovery must delete even the records that it skips, or the next start would process them
  // again.
  expect(kept.list('leaving')).toEqual([]);
  return { drafts: kept.list('draft'), chats: kept.list('unsent').map(([id]) => id) };
}

it('an unsent prompt returns to its conversation after a crash', async () => {
  leave('ada', 'c1');
  // This prompt is stored before its chat exists. `joinChat` replaces the record with one for
  // `c2`, without which the prompt would return to the draft for new chats.
  await leave('ada', null).leaving.joinChat('c2');
  expect(recover('ada')).toEqual({ drafts: [], chats: ['c1', 'c2'] });
  const [unsent] = JSON.parse(getUnsentTexts('ada').read('unsent', 'c2') ?? '');
  expect(unsent).toMatchObject({
    command: { conversation_id: 'c2', content: 'Build it' },
    transcriptAnchorSequence: 4,
  });
});

it('an unsent prompt is saved in the same write that removes its draft', async () => {
  const kept = getUnsentTexts('fay');
  kept.write('draft', 'chat:c1', 'Build it');
  // Puts the draft into storage first, so that the check at the end can show that it was removed.
  await kept.save();
  const { draft } = leave('fay', 'c1');
  // `storeOutgoingPrompt` has only queued its save as a microtask, so this removal still gets into
  // the same write.
  kept.write('draft', 'chat:c1', null);
  await Promise.resolve();
  const saved = JSON.parse(localStorage.getItem('vostrel.kept-texts.fay') ?? '');
  expect(Object.keys(saved)).toEqual([`leaving/${draft.commandId}:c1`]);
});

it('after a restart, an unsent prompt becomes a draft again if its chat was never created or its files are lost', () => {
  getUnsentTexts('bob').write('draft', 'chat:c1', 'And more');
  leave('bob', 'c1', [file]);
  leave('bob', null);
  // Ending a prompt deletes its record. Otherwise the draft for new chats would contain "Build it"
  // twice.
  leave('bob', null).leaving.end();
  expect(recover('bob')).toEqual({
    drafts: [
      ['chat:c1', 'Build it\n\nAnd more'],
      ['p:new-conversation', 'Build it'],
    ],
    chats: [],
  });
});

it('an unsent prompt returns with its quotes and their comments', () => {
  const quote = (id: string): ContextPill => ({
    kind: 'selected_text',
    id,
    createdAt: 0,
    text: 'A slow loop',
    preview: 'A slow loop',
    comment: 'Why so?',
    sourceMessageId: 'm1',
    sourceBlockId: 'b1',
    sourceKind: 'assistant_markdown',
    originalCharCount: 11,
    truncated: false,
  });
  getUnsentTexts('dan').write('quotes', 'c1', JSON.stringify([quote('added since')]));
  // The file forces the prompt back into the composer. Without it, the quotes would stay in the
  // unsent command.
  leave('dan', 'c1', [file], [quote('sent')]);
  recover('dan');
  const { createdAt: _, ...sent } = quote('sent');
  expect(JSON.parse(getUnsentTexts('dan').read('quotes', 'c1') ?? '')).toMatchObject([
    sent,
    quote('added since'),
  ]);
});

it("after a crash, an unsent prompt isn't added to its chat again if the chat already contains it", () => {
  const { draft } = leave('eve', 'c1');
  const sent = [{ command: { command_id: draft.commandId } }];
  // Recovery compares only command IDs, so the entry needs no other fields.
  getUnsentTexts('eve').write('unsent', 'c1', JSON.stringify(sent));
  recover('eve');
  expect(JSON.parse(getUnsentTexts('eve').read('unsent', 'c1') ?? '')).toEqual(sent);
});
