/*
 * Defines what a task from the cloud service must look like and turns parsed tasks into plain text
 * for agents. The board view and the detail view share one headline, so both show the display ID
 * and the version that an agent has to pass back when it changes the task.
 */
import { z } from 'zod';

export const boardTask = z.object({
  id: z.string(),
  display_id: z.string(),
  title: z.string(),
  description: z.string().nullable(),
  acceptance_criteria: z.array(z.string()),
  status: z.string(),
  version: z.number(),
  implementation_refs: z.array(
    z.object({
      repository_full_name: z.string(),
      number: z.number(),
      state: z.string().nullable(),
      merged: z.boolean(),
    }),
  ),
});

export type BoardTask = z.output<typeof boardTask>;

const headline = ({ display_id, version, title }: BoardTask) =>
  `${display_id} (version ${version}): ${title}`;

function pullRequestsOf({ implementation_refs }: BoardTask): string[] {
  return implementation_refs.map(({ repository_full_name, number, state, merged }) => {
    // A merge takes precedence over the state: a merged pull request with the state “closed” is
    // shown as merged. Without a merge, a null state becomes “state unknown”.
    const course = merged ? 'merged' : (state ?? 'state unknown');
    return `Pull request ${repository_full_name}#${number}: ${course}`;
  });
}

/** Formats all details of a task. */
export const formatTask = (task: BoardTask): string =>
  [
    headline(task),
    `Status: ${task.status}`,
    ...(task.description ? [task.description] : []),
    ...task.acceptance_criteria.map((criterion) => `- ${criterion}`),
    ...pullRequestsOf(task),
  ].join('\n');

/** Formats the board with one line for each task, grouped by status. */
export function formatTaskBoard(tasks: readonly BoardTask[]): string {
  if (tasks.length === 0) return 'The board has no tasks yet.';
  // A Set keeps the order of insertion, so the groups follow the first occurrence of each status
  // in the list, and a status without tasks gets no heading.
  const statuses = [...new Set(tasks.map(({ status }) => status))];
  return statuses
    .map((status) => {
      const tasksInColumn = tasks.filter((task) => task.status === status);
      return [`${status}:`, ...tasksInColumn.map(headline)].join('\n');
    })
    .join('\n\n');
}
