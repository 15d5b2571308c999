/*
 * Builds the transcript row of a user's prompt and caches it by command object, so that an
 * unchanged prompt yields the identical row on each build.
 */
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import { getAttachmentNames, requestTurnIdOf } from '../actor/actor-command';
import type { ActorCommandEntry } from '../actor/actor-state';
import { parseContextPills } from '../pills/parse-context-pills';
import { parseTimestamp } from './parse-timestamp';
import type { UserTranscriptRow } from './transcript-row';

const rowCache = new WeakMap<ActorCommand, UserTranscriptRow>();

function createRow(entry: ActorCommandEntry): UserTranscriptRow {
  const { command, userMessageId } = entry;
  const { command_id, metadata } = command;
  return {
    type: 'user',
    rowId: `command:${command_id}:user`,
    authorId: command.author_id,
    turnId: command_id,
    requestTurnId: requestTurnIdOf(entry),
    messageId: userMessageId || null,
    clientMessageId: command_id,
    content: command.content,
    createdAt: parseTimestamp(command.created_at) ?? 0,
    attachmentFilenames: getAttachmentNames(command),
    contextPills: parseContextPills(metadata.context_pills),
  };
}

/** Returns the row of a prompt. It stays the same object until the prompt changes. */
export function buildUserRow(entry: ActorCommandEntry): UserTranscriptRow {
  // The cached row covers what derives from the command object itself. The message ID and request
  // turn are compared separately because they depend on the entry, which can change around the
  // same command. Without a cached row, `undefined` never equals the ID or null, so the check
  // fails before `row` is read.
  const row = rowCache.get(entry.command);
  const isCurrent =
    row?.messageId === (entry.userMessageId || null) &&
    row.requestTurnId === requestTurnIdOf(entry);
  if (row && isCurrent) return row;
  const built = createRow(entry);
  rowCache.set(entry.command, built);
  return built;
}
