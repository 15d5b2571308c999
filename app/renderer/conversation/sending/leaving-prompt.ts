import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { KeptTexts } from '../../services/kept-texts/kept-texts';
import { keptTexts } from '../../services/kept-texts/texts-of-account';
import {
  composerDraftScopeKey,
  currentDraftScopeKey,
  sharedScopeKey,
} from '../../services/navigation/chat-session-key';
import { lastingPills } from '../pills/held-pills';
import { parseContextPills } from '../pills/parse-context-pills';
import type { PendingSubmission } from '../thread/pending-submissions';
import { withoutLiteralStarts } from './literal-lines';
import type { PromptDraft } from './prompt-draft';
import { moveSentText } from './sent-texts';

/** A prompt between the key that sends it and the moment in which its command leaves the window. */
interface LeavingRecord {
  submission: PendingSubmission;
  /** The draft that it was written in. */
  scopeKey: string;
  /** Files of it are nowhere but in this window. */
  lacksFiles: boolean;
}

export interface LeavingPrompt {
  /** Where its chat has just been made: answers once no crash can make the prompt a draft again. */
  joinChat(conversationId: string): Promise<unknown> | undefined;
  end(): void;
}

/** The chat's id comes last, so that a deleted chat takes the prompt along. */
const placeOf = ({ command_id, conversation_id }: ActorCommand) =>
  `${command_id}:${conversation_id}`;

/** A slow disk holds up no prompt for longer. */
const SAVED_WITHIN_MS = 1000;

export function keepLeavingPrompt(
  draft: PromptDraft,
  chat: {
    accountId: string;
    conversationId: string | null;
    scopeKey: string;
    newestSequence: number;
  },
): LeavingPrompt {
  const kept = keptTexts(chat.accountId);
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
  const record: LeavingRecord = {
    submission: {
      command,
      transcriptAnchorSequence: chat.newestSequence,
      status: 'submitting',
      replayAttempted: false,
    },
    scopeKey: chat.scopeKey,
    lacksFiles: draft.attachments.some(({ attachment_id }) => !attachment_id),
  };
  const end = () => kept.write('leaving', placeOf(command), null);
  const write = () => kept.write('leaving', placeOf(command), JSON.stringify(record));
  write();
  // After a crash it would still stand in the field that has just given it away, and be sent twice.
  queueMicrotask(() => void kept.save());
  return {
    joinChat(conversationId) {
      if (command.conversation_id) return;
      end();
      command.conversation_id = conversationId;
      const place = composerDraftScopeKey(null, conversationId);
      moveSentText(record.scopeKey, place, (text) => withoutLiteralStarts(text) === draft.content);
      record.scopeKey = place;
      write();
      const patience = new Promise((resolve) => setTimeout(resolve, SAVED_WITHIN_MS));
      return Promise.race([kept.save(), patience]);
    },
    end,
  };
}

const unsentIn = (accountId: string, conversationId: string): PendingSubmission[] =>
  JSON.parse(keptTexts(accountId).read('unsent', conversationId) ?? '[]');

/** Before those that were added since. */
function putBackQuotes({ metadata }: ActorCommand, place: string, kept: KeptTexts): void {
  const quotes = lastingPills(parseContextPills(metadata.context_pills) ?? []);
  if (quotes.length === 0) return;
  const added = JSON.parse(kept.read('quotes', place) ?? '[]');
  kept.write('quotes', place, JSON.stringify([...quotes, ...added]));
}

/** What was written while such a prompt was to make its chat. */
function joinDraftsApart(kept: KeptTexts): void {
  for (const kind of ['draft', 'files', 'quotes'] as const) {
    for (const [place, text] of kept.list(kind)) {
      const shared = sharedScopeKey(place);
      if (shared === place) continue;
      const held = kept.read(kind, shared);
      const joined =
        kind === 'draft'
          ? [text, held].filter(Boolean).join('\n\n')
          : JSON.stringify([...JSON.parse(text), ...JSON.parse(held ?? '[]')]);
      kept.write(kind, shared, joined);
      kept.write(kind, place, null);
    }
  }
}

/** After a crash they stand in their chats with those that did not arrive, or in a new chat's field. */
export function recoverLeavingPrompts(accountId: string): void {
  const kept = keptTexts(accountId);
  joinDraftsApart(kept);
  for (const [place, text] of kept.list('leaving')) {
    const { submission, lacksFiles, ...record }: LeavingRecord = JSON.parse(text);
    const scopeKey = currentDraftScopeKey(record.scopeKey);
    const { command_id, conversation_id, content } = submission.command;
    kept.write('leaving', place, null);
    const unsent = unsentIn(accountId, conversation_id);
    if (unsent.some(({ command }) => command.command_id === command_id)) continue;
    if (conversation_id && !lacksFiles) {
      kept.write('unsent', conversation_id, JSON.stringify([...unsent, submission]));
    } else {
      const written = [content, kept.read('draft', scopeKey)].filter(Boolean);
      kept.write('draft', scopeKey, written.join('\n\n'));
      putBackQuotes(submission.command, conversation_id || scopeKey, kept);
    }
  }
}
