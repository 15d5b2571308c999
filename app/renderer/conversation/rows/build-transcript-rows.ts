import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { isUserVisibleCommand } from '../actor/actor-command';
import { createConversationActorState } from '../actor/actor-projection-reducer';
import type { ActorCommandEntry, ConversationActorState } from '../actor/actor-state';
import { queuedCommandIds } from '../actor/command-queue';
import { mergeRecords } from '../actor/merge-command-record';
import { buildAssistantRow, noteAutoModel, noteQueuedRepeat } from './build-assistant-row';
import { buildUserRow } from './build-user-row';
import { keptAutoModels } from './kept-auto-models';
import { type RetryChains, retryChains } from './retry-chains';
import { noteSteering, placeSteering } from './steering-prompts';
import type { TranscriptRow } from './transcript-row';

type Commands = ReadonlyMap<string, ActorCommandEntry>;

const placeOf = (entry: ActorCommandEntry) =>
  entry.executionSequence ?? entry.actorSequence ?? entry.transcriptAnchorSequence;

/** The transcript's order: what was just sent stands behind the newest turn until the actor places it. */
export function compareActorCommands(a: ActorCommandEntry, b: ActorCommandEntry): number {
  const [first, second] = [placeOf(a), placeOf(b)];
  if (first === null || second === null) {
    return Number(first === null) - Number(second === null) || a.localOrdinal - b.localOrdinal;
  }
  return (
    first - second ||
    Number(a.actorSequence === null) - Number(b.actorSequence === null) ||
    (a.actorSequence ?? 0) - (b.actorSequence ?? 0) ||
    a.localOrdinal - b.localOrdinal
  );
}

/** Their entries are made once, so that their rows keep their identity too. */
const windows = new WeakMap<ActorProjection, Commands>();

function commandsOfWindow(projection: ActorProjection): Commands {
  const known = windows.get(projection);
  if (known) return known;
  const empty = createConversationActorState(projection.conversation_id);
  const { commandsById } = mergeRecords(empty, projection.commands);
  windows.set(projection, commandsById);
  return commandsById;
}

/** Prompts that went into the running turn of another one, by that one; repeated ones of these show once. */
function followUpsByTurn(ordered: ActorCommandEntry[], commands: Commands) {
  const followUps = new Map<string, ActorCommandEntry[]>();
  for (const entry of ordered) {
    const target = entry.deliveredToCommandId;
    if (!target || !commands.has(target)) continue;
    if (commands.get(entry.command.metadata.retry_of_command_id ?? '')?.deliveredToCommandId)
      continue;
    followUps.set(target, [...(followUps.get(target) ?? []), entry]);
  }
  return followUps;
}

/** Those of the old part that a search has opened, or else all that are loaded. */
export const shownCommands = ({ searchWindow, commandsById }: ConversationActorState): Commands =>
  searchWindow ? commandsOfWindow(searchWindow.projection) : commandsById;

/** The transcript of a conversation, or of the old part of it that a search has opened. */
export function buildTranscriptRows(state: ConversationActorState): TranscriptRow[] {
  const { searchWindow } = state;
  const commands = shownCommands(state);
  const inLine = queuedCommandIds(state);
  const queued = searchWindow ? null : inLine;
  const repeated = new Set(
    [...inLine].map((id) => state.commandsById.get(id)?.command.metadata.retry_of_command_id),
  );
  const isHidden = ({ command, state: now, executionSequence }: ActorCommandEntry) =>
    queued?.has(command.command_id) || (now === 'canceled' && executionSequence === null);
  const hasPrompt = (entry: ActorCommandEntry) =>
    isUserVisibleCommand(entry.command) && (!searchWindow || Boolean(entry.userMessageId));

  const ordered = [...commands.values()].sort(compareActorCommands);
  const followUps = followUpsByTurn(ordered, commands);
  const chains: RetryChains = retryChains(
    ordered.filter((entry) => !isHidden(entry)),
    commands,
    (root, attempt) =>
      (hasPrompt(root) || !isUserVisibleCommand(attempt.command)) &&
      !isHidden(root) &&
      !root.deliveredToCommandId &&
      !attempt.deliveredToCommandId,
  );

  const followUpsOf = (entry: ActorCommandEntry, attempts: ActorCommandEntry[]) =>
    followUps.size === 0
      ? []
      : [entry, ...attempts]
          .flatMap(({ command }) => followUps.get(command.command_id) ?? [])
          .sort(compareActorCommands)
          .map(buildUserRow);

  const autoModels = keptAutoModels(ordered);
  const answerOf = (entry: ActorCommandEntry) => {
    const built = buildAssistantRow(entry);
    const model = autoModels.get(entry.command.command_id);
    const row = built && model ? noteAutoModel(built, model) : built;
    return row && repeated.has(row.turnId) ? noteQueuedRepeat(row) : row;
  };

  const rows: (TranscriptRow | null)[] = [];
  for (const entry of ordered) {
    const id = entry.command.command_id;
    if (entry.deliveredToCommandId) {
      if (!commands.has(entry.deliveredToCommandId)) rows.push(buildUserRow(entry));
      continue;
    }
    if (isHidden(entry) || chains.folded.has(id)) continue;
    const attempts = chains.attemptsByRoot.get(id) ?? [];
    if (hasPrompt(entry)) rows.push(buildUserRow(entry));
    const answer = answerOf(attempts.at(-1) ?? entry);
    const heard = followUps.get(answer?.turnId ?? '')?.map(buildUserRow);
    const steering = answer && heard ? placeSteering(answer, heard) : [];
    const standApart = followUpsOf(entry, attempts).filter(
      (row) => !steering.some(({ prompt }) => prompt === row),
    );
    rows.push(...standApart, answer && noteSteering(answer, steering));
  }
  return rows.filter((row) => row !== null);
}
