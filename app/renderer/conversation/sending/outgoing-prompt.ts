import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import type { UnsentTexts } from '../../services/kept-texts/unsent-texts';
import {
  composerDraftScopeKey,
  removeCommandIdFromDraftKey,
  removeProjectIdFromDraftKey,
} from '../../services/navigation/chat-session-key';
import { removeMissingScreenshots } from '../pills/composer-pills';
import { parseContextPills } from '../pills/parse-context-pills';
import type { PendingSubmission } from '../thread/pending-submissions';
import { removeMarkdownEscapes } from './literal-marks';
import type { PromptDraft } from './prompt-draft';
import { movePromptHistoryEntry } from './sent-texts';

/** A prompt that the user has submitted, but whose command has not been sent yet. */
interface OutgoingRecord {
  submission: PendingSubmission;
  /** The key of the draft in which the prompt was written. */
  scopeKey: string;
  /** Whether the prompt has files that exist only in this window, and would be lost in a crash. */
  lacksFiles: boolean;
}

export interface OutgoingPrompt {
  /**
   * Assigns the prompt to the conversation that was just created for it. If the application crashes later, the prompt
   * is restored in that conversation, and not in the draft for new chats. Resolves once the assignment is saved, or
   * after `MAX_SAVE_MS`.
   */
  joinChat(conversationId: string): Promise<unknown> | undefined;
  end(): void;
}

/**
 * Returns the storage key of a prompt. It ends with the conversation's ID, because all keys with that ending are
 * deleted together with the conversation.
 */
const getStorageKey = ({ command_id, conversation_id }: ActorCommand) =>
  `${command_id}:${conversation_id}`;

/** The longest time for which saving may delay a prompt, for example on a slow disk. */
const MAX_SAVE_MS = 1000;

export function storeOutgoingPrompt(
  draft: PromptDraft,
  chat: {
    accountId: string;
    conversationId: string | null;
    scopeKey: string;
    newestSequence: number;
  },
): OutgoingPrompt {
  const storedTexts = getUnsentTexts(chat.accountId);
  const command: ActorCommand = {
    command_id: draft.commandId,
    conversation_id: chat.conversationId ?? '',
    kind: 'send',
    author_id: chat.accountId,
    content: draft.content,
    created_at: draft.createdAt,
    metadata: {
      attachment_filenames: draft.attachmentFilenames,
      context_pills: draft.contextPayloads,
    },
  };
  const record: OutgoingRecord = {
    submission: {
      command,
      transcriptAnchorSequence: chat.newestSequence,
      status: 'submitting',
      replayAttempted: false,
    },
    scopeKey: chat.scopeKey,
    lacksFiles: draft.attachments.some(({ attachment_id }) => !attachment_id),
  };
  const end = () => storedTexts.write('leaving', getStorageKey(command), null);
  const write = () => storedTexts.write('leaving', getStorageKey(command), JSON.stringify(record));
  write();
  // Saves immediately, so that the sent text isn't in the draft again after a crash.
  queueMicrotask(() => void storedTexts.save());
  return {
    joinChat(conversationId) {
      if (command.conversation_id) return;
      end();
      command.conversation_id = conversationId;
      const draftKey = composerDraftScopeKey(null, conversationId);
      movePromptHistoryEntry(
        record.scopeKey,
        draftKey,
        (text) => removeMarkdownEscapes(text) === draft.content,
      );
      record.scopeKey = draftKey;
      write();
      const timeout = new Promise((resolve) => setTimeout(resolve, MAX_SAVE_MS));
      return Promise.race([storedTexts.save(), timeout]);
    },
    end,
  };
}

const readUnsent = (accountId: string, conversationId: string): PendingSubmission[] =>
  JSON.parse(getUnsentTexts(accountId).read('unsent', conversationId) ?? '[]');

/** Puts the quotes of an unsent prompt back into its composer, before any newer ones. */
function restoreQuotes(
  { metadata }: ActorCommand,
  draftKey: string,
  unsentTexts: UnsentTexts,
): void {
  const quotes = removeMissingScreenshots(parseContextPills(metadata.context_pills) ?? [], []);
  if (quotes.length === 0) return;
  const added = JSON.parse(unsentTexts.read('quotes', draftKey) ?? '[]');
  unsentTexts.write('quotes', draftKey, JSON.stringify([...quotes, ...added]));
}

/**
 * While a new chat is being created, the user's next draft is stored separately. Merges such separate drafts into the
 * project's draft for new chats.
 */
function mergeSeparateDrafts(unsentTexts: UnsentTexts): void {
  const joinTexts = (first: string, second: string | null) =>
    [first, second].filter(Boolean).join('\n\n');
  const joinLists = (first: string, second: string | null) =>
    JSON.stringify([...JSON.parse(first), ...JSON.parse(second ?? '[]')]);

  for (const kind of ['draft', 'files', 'quotes'] as const) {
    const join = kind === 'draft' ? joinTexts : joinLists;
    for (const [separateKey, separateText] of unsentTexts.list(kind)) {
      const sharedKey = removeCommandIdFromDraftKey(separateKey);
      if (sharedKey === separateKey) continue;
      const sharedText = unsentTexts.read(kind, sharedKey);
      unsentTexts.write(kind, sharedKey, join(separateText, sharedText));
      unsentTexts.write(kind, separateKey, null);
    }
  }
}

/**
 * Restores prompts that were not sent because the application crashed. They appear as unsent prompts in their
 * conversation. If a prompt has no conversation yet, or if its files were not uploaded before the crash, its text
 * returns to the draft in which it was written.
 */
export function recoverOutgoingPrompts(accountId: string): void {
  const storedTexts = getUnsentTexts(accountId);
  mergeSeparateDrafts(storedTexts);
  for (const [storageKey, storedRecord] of storedTexts.list('leaving')) {
    const record: OutgoingRecord = JSON.parse(storedRecord);
    const { command } = record.submission;
    const { command_id, conversation_id } = command;
    const draftKey = removeProjectIdFromDraftKey(record.scopeKey);
    storedTexts.write('leaving', storageKey, null);

    const unsentPrompts = readUnsent(accountId, conversation_id);
    const isAlreadyUnsent = unsentPrompts.some((other) => other.command.command_id === command_id);
    if (isAlreadyUnsent) continue;
    if (conversation_id && !record.lacksFiles) {
      const submissions = [...unsentPrompts, record.submission];
      storedTexts.write('unsent', conversation_id, JSON.stringify(submissions));
    } else {
      const texts = [command.content, storedTexts.read('draft', draftKey)].filter(Boolean);
      storedTexts.write('draft', draftKey, texts.join('\n\n'));
      restoreQuotes(command, conversation_id || draftKey, storedTexts);
    }
  }
}
