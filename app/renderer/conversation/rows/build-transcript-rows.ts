/*
 * Turns a conversation's commands into the ordered user and answer rows of the transcript. The
 * commands come from the live state, or from the projection around an opened search result, and
 * are sorted first because the grouping steps and model inheritance read them in order. Retries
 * are folded under their first attempt and prompts sent during a turn under that turn. The final
 * loop then emits each remaining prompt with its follow-ups and the answer of its last attempt.
 */
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { isUserVisibleCommand } from '../actor/actor-command';
import { createConversationActorState } from '../actor/actor-projection-reducer';
import type { ActorCommandEntry, ConversationActorState } from '../actor/actor-state';
import { queuedCommandIds } from '../actor/command-queue';
import { mergeCommandRecords } from '../actor/merge-command-record';
import {
  addAutomaticallySelectedModel,
  buildAssistantRow,
  markAnswerAsQueuedForRetry,
} from './build-assistant-row';
import { buildUserRow } from './build-user-row';
import { getInheritedModelsByCommandId } from './inherited-auto-models';
import { groupRetriesByOriginalPrompt } from './retry-chains';
import { addPromptsSentDuringAnswer, findPromptPositionsInAnswer } from './steering-prompts';
import type { TranscriptRow } from './transcript-row';

type CommandEntriesById = ReadonlyMap<string, ActorCommandEntry>;

/**
 * The execution order wins over the actor's order, and the anchor counts only when both are
 * missing. The result is null if a command that isn't being submitted has no anchor either.
 */
function getPosition(entry: ActorCommandEntry): number | null {
  const { executionSequence, actorSequence, transcriptAnchorSequence, state } = entry;
  const unconfirmedPosition =
    state === 'submitting' ? Number.MAX_SAFE_INTEGER : transcriptAnchorSequence;
  return executionSequence ?? actorSequence ?? unconfirmedPosition;
}

/**
 * Compares commands by their order in the transcript. A command that is being sent follows all others until the actor
 * assigns its position.
 */
export function compareActorCommands(a: ActorCommandEntry, b: ActorCommandEntry): number {
  const [first, second] = [getPosition(a), getPosition(b)];
  // An entry without a position goes last: if only `a` lacks one, 1 - 0 puts it after `b`. Two
  // such entries compare by `localOrdinal`.
  if (first === null || second === null) {
    return Number(first === null) - Number(second === null) || a.localOrdinal - b.localOrdinal;
  }
  // On equal positions, an entry with its own actor sequence precedes one that is only anchored
  // there. With `actorSequence` 7 against an anchor of 7, the terms give 0, then 0 - 1, so the
  // first one leads.
  return (
    first - second ||
    Number(a.actorSequence === null) - Number(b.actorSequence === null) ||
    (a.actorSequence ?? 0) - (b.actorSequence ?? 0) ||
    a.localOrdinal - b.localOrdinal
  );
}

/**
 * Keyed by the projection object, so repeated builds skip the merge. A projection changed in place
 * would keep its old commands.
 */
const windowCache = new WeakMap<ActorProjection, CommandEntriesById>();

function getWindowCommands(projection: ActorProjection): CommandEntriesById {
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
function groupFollowUpsByTurn(ordered: ActorCommandEntry[], commands: CommandEntriesById) {
  const followUps = new Map<string, ActorCommandEntry[]>();
  for (const entry of ordered) {
    const turnId = entry.deliveredToCommandId;
    // If the turn isn't among the shown commands, no answer can hold the prompt, and
    // `buildTranscriptRows` gives it a row of its own.
    if (!turnId || !commands.has(turnId)) continue;
    const retriedPrompt = commands.get(entry.command.metadata.retry_of_command_id ?? '');
    if (retriedPrompt?.deliveredToCommandId) continue;
    followUps.set(turnId, [...(followUps.get(turnId) ?? []), entry]);
  }
  return followUps;
}

/** Returns the commands to show: those around a search result that the user has opened, or all loaded ones. */
export const getCommandsShownInTranscript = ({
  searchWindow,
  commandsById,
}: ConversationActorState): CommandEntriesById =>
  searchWindow ? getWindowCommands(searchWindow.projection) : commandsById;

/**
 * Builds the rows of a conversation's transcript. If the user has opened a search result in older history, only that
 * section is shown.
 */
export function buildTranscriptRows(state: ConversationActorState): TranscriptRow[] {
  const { searchWindow } = state;
  const commands = getCommandsShownInTranscript(state);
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
  const canReplace = (root: ActorCommandEntry, retry: ActorCommandEntry) => {
    if (isHidden(root) || root.deliveredToCommandId || retry.deliveredToCommandId) return false;
    // A retry with a visible prompt stays separate when the first attempt shows none, since
    // grouping would leave that prompt out.
    return hasPrompt(root) || !isUserVisibleCommand(retry.command);
  };
  // Hidden retries are left out so that they can't displace the answer of an earlier attempt. The
  // full `commands` map is still passed, because a chain may lead through a hidden attempt.
  const visible = ordered.filter((entry) => !isHidden(entry));
  const chains = groupRetriesByOriginalPrompt(visible, commands, canReplace);

  const followUps = groupFollowUpsByTurn(ordered, commands);
  const buildFollowUpRows = (attempts: ActorCommandEntry[]) => {
    if (followUps.size === 0) return [];
    // This collects follow-ups attempt by attempt, so they need sorting again to follow transcript
    // order.
    const entries = attempts.flatMap(({ command }) => followUps.get(command.command_id) ?? []);
    return entries.sort(compareActorCommands).map(buildUserRow);
  };

  const autoModels = getInheritedModelsByCommandId(ordered);
  const buildAnswerRow = (entry: ActorCommandEntry) => {
    const built = buildAssistantRow(entry);
    const model = autoModels.get(entry.command.command_id);
    const row = built && model ? addAutomaticallySelectedModel(built, model) : built;
    return row && idsToRepeat.has(row.turnId) ? markAnswerAsQueuedForRetry(row) : row;
  };

  const rows: TranscriptRow[] = [];
  for (const entry of ordered) {
    const id = entry.command.command_id;
    if (entry.deliveredToCommandId) {
      if (!commands.has(entry.deliveredToCommandId)) rows.push(buildUserRow(entry));
      continue;
    }
    if (isHidden(entry) || chains.groupedRetryIds.has(id)) continue;
    if (hasPrompt(entry)) rows.push(buildUserRow(entry));

    // The retries of the prompt. Only the answer of the last attempt is shown.
    const retries = chains.retriesByOriginalId.get(id) ?? [];
    const answer = buildAnswerRow(retries.at(-1) ?? entry);
    const followUpRows = buildFollowUpRows([entry, ...retries]);
    if (!answer) {
      rows.push(...followUpRows);
      continue;
    }
    const steeringRows = followUps.get(answer.turnId)?.map(buildUserRow);
    const steering = steeringRows ? findPromptPositionsInAnswer(answer, steeringRows) : [];
    // Compares row objects, which works because `buildUserRow` returns the same object for an
    // unchanged prompt. With fresh objects, a prompt would appear both inside the answer and
    // before it.
    const isInAnswer = (row: TranscriptRow) => steering.some(({ prompt }) => prompt === row);
    const otherRows = followUpRows.filter((row) => !isInAnswer(row));
    // Suppose prompt P got follow-up F1, its retry R got F2, and the answer's `turnId` is R. F1
    // then precedes the answer, and F2 goes inside it if a position was found, or else also before
    // it.
    rows.push(...otherRows, addPromptsSentDuringAnswer(answer, steering));
  }
  return rows;
}
