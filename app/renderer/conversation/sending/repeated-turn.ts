import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { ActorCommandEntry } from '../actor/actor-state';

const distinct = (values: unknown[]) => [
  ...new Map(values.map((value) => [JSON.stringify(value), value])).values(),
];

/** Returns the prompts that were sent to the agent during a turn, in the order in which they were executed. */
export const listPromptsSentDuringTurn = (
  turnId: string,
  commandsById: ReadonlyMap<string, ActorCommandEntry>,
): ActorCommand[] =>
  [...commandsById.values()]
    .filter(({ deliveredToCommandId }) => deliveredToCommandId === turnId)
    .sort((a, b) => (a.executionSequence ?? 0) - (b.executionSequence ?? 0))
    .map(({ command }) => command);

/** Combines the prompt of a turn with the prompts that were sent to the agent during the turn. */
export function mergePromptsOfTurn(
  initialPrompt: ActorCommand,
  promptsSentDuringTurn: ActorCommand[],
): ActorCommand {
  if (promptsSentDuringTurn.length === 0) return initialPrompt;
  const allCommands = [initialPrompt, ...promptsSentDuringTurn];
  const files = allCommands.flatMap(({ metadata }) => metadata.attachment_filenames ?? []);
  return {
    ...initialPrompt,
    content: allCommands
      .map(({ content }) => content)
      .filter((text) => text.trim())
      .join('\n\n'),
    metadata: {
      ...initialPrompt.metadata,
      attachment_filenames: [...new Set(files)],
      context_pills: distinct(allCommands.flatMap(({ metadata }) => metadata.context_pills ?? [])),
    },
  };
}
