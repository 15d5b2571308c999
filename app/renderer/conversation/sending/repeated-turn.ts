import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { ActorCommandEntry } from '../actor/actor-state';

const distinct = (values: unknown[]) => [
  ...new Map(values.map((value) => [JSON.stringify(value), value])).values(),
];

/** Returns the prompts that were sent to the agent during a turn, in the order in which they were executed. */
export const listSteeringCommands = (
  turnId: string,
  commands: ReadonlyMap<string, ActorCommandEntry>,
): ActorCommand[] =>
  [...commands.values()]
    .filter(({ deliveredToCommandId }) => deliveredToCommandId === turnId)
    .sort((a, b) => (a.executionSequence ?? 0) - (b.executionSequence ?? 0))
    .map(({ command }) => command);

/** Combines the prompt of a turn with the prompts that were sent to the agent during the turn. */
export function mergeSteeringCommands(
  command: ActorCommand,
  steering: ActorCommand[],
): ActorCommand {
  if (steering.length === 0) return command;
  const allCommands = [command, ...steering];
  const files = allCommands.flatMap(({ metadata }) => metadata.attachment_filenames ?? []);
  return {
    ...command,
    content: allCommands
      .map(({ content }) => content)
      .filter((text) => text.trim())
      .join('\n\n'),
    metadata: {
      ...command.metadata,
      attachment_filenames: [...new Set(files)],
      context_pills: distinct(allCommands.flatMap(({ metadata }) => metadata.context_pills ?? [])),
    },
  };
}
