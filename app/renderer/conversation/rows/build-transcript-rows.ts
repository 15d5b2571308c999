import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { isUserVisibleCommand } from '../actor/actor-command';
import { createConversationActorState } from '../actor/actor-projection-reducer';
import type { ActorCommandEntry, ConversationActorState } from '../actor/actor-state';
import { queuedCommandIds } from '../actor/command-queue';
import { mergeCommandRecords } from '../actor/merge-command-record';
import { addAutoModel, buildAssistantRow, markAsQueuedForRepetition } from './build-assistant-row';
import { buildUserRow } from './build-user-row';
import { findInheritedAutoModels } from './inherited-auto-models';
import { findRetryChains, type RetryChains } from './retry-chains';
import { addSteeringPrompts, placeSteeringPrompts } from './steering-prompts';
import type { TranscriptRow } from './transcript-row';

type Commands = ReadonlyMap<string, ActorCommandEntry>;

const getPosition = (entry: ActorCommandEntry) =>
  entry.executionSequence ?? entry.actorSequence ?? entry.transcriptAnchorSequence;

/**
 * Compares commands by their order in the transcript. A command that was just sent follows the latest turn until the
 * actor assigns its position.
 */
export function compareActorCommands(a: ActorCommandEntry, b: ActorCommandEntry): number {
  const [first, second] = [getPosition(a), getPosition(b)];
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

/** The commands of each search window. They are created only once, so that unchanged rows aren't rendered again. */
const windowCache = new WeakMap<ActorProjection, Commands>();

function getWindowCommands(projection: ActorProjection): Commands {
  const cachedCommands = windowCache.get(projection);
  if (cachedCommands) return cachedCommands;
  const empty = createConversationActorState(projection.conversation_id);
  const { commandsById } = mergeCommandRecords(empty, projection.commands);
  windowCache.set(projection, commandsById);
  return commandsById;
}

/**
 * Groups prompts that were sent to an agent during its turn, by the ID of that turn. Leaves out retries of such
 * prompts.
 */
function groupFollowUpsByTurn(ordered: ActorCommandEntry[], commands: Commands) {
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

/** Returns the commands to show: those around a search result that the user has opened, or all loaded ones. */
export const getShownCommands = ({
  searchWindow,
  commandsById,
}: ConversationActorState): Commands =>
  searchWindow ? getWindowCommands(searchWindow.projection) : commandsById;

/**
 * Builds the rows of a conversation's transcript. If the user has opened a search result in older history, only that
 * section is shown.
 */
export function buildTranscriptRows(state: ConversationActorState): TranscriptRow[] {
  const { searchWindow } = state;
  const commands = getShownCommands(state);
  const queuedIds = queuedCommandIds(state);
  const queued = searchWindow ? null : queuedIds;
  const idsToRepeat = new Set(
    [...queuedIds].map((id) => state.commandsById.get(id)?.command.metadata.retry_of_command_id),
  );
  const isHidden = ({ command, state: now, executionSequence }: ActorCommandEntry) =>
    queued?.has(command.command_id) || (now === 'canceled' && executionSequence === null);
  const hasPrompt = (entry: ActorCommandEntry) =>
    isUserVisibleCommand(entry.command) && (!searchWindow || Boolean(entry.userMessageId));

  const ordered = [...commands.values()].sort(compareActorCommands);
  const followUps = groupFollowUpsByTurn(ordered, commands);
  const chains: RetryChains = findRetryChains(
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

  const autoModels = findInheritedAutoModels(ordered);
  const answerOf = (entry: ActorCommandEntry) => {
    const built = buildAssistantRow(entry);
    const model = autoModels.get(entry.command.command_id);
    const row = built && model ? addAutoModel(built, model) : built;
    return row && idsToRepeat.has(row.turnId) ? markAsQueuedForRepetition(row) : row;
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
    const steeringRows = followUps.get(answer?.turnId ?? '')?.map(buildUserRow);
    const steering = answer && steeringRows ? placeSteeringPrompts(answer, steeringRows) : [];
    const otherFollowUps = followUpsOf(entry, attempts).filter(
      (row) => !steering.some(({ prompt }) => prompt === row),
    );
    rows.push(...otherFollowUps, answer && addSteeringPrompts(answer, steering));
  }
  return rows.filter((row) => row !== null);
}
