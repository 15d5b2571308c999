/*
 * Gives agents two tools for a project's task board: one reads it, the other makes a list of
 * changes. Both fetch the tasks first, because agents name tasks by display ID while the requests
 * need the internal ID. Changes are sent one at a time, each with the version that the service
 * should expect, and every answer supplies the version for the next change to the same task.
 * Refusals become sentences that the agent can act on.
 */
import { z } from 'zod';
import { CloudRefusal, type CloudRequests, CloudUnreachable } from '../cloud/cloud-requests';
import { type AgentTool, defineTool } from './agent-tool';
import { ToolRefusal } from './contained-path';
import { type BoardTask, boardTask, formatTask, formatTaskBoard } from './task-board-text';

const STATUSES = ['backlog', 'in_progress', 'review', 'done'] as const;
const MOST_CHANGES = 50;

const taskName = z.string().trim().min(1).describe('Task ID, such as "T-4".');

/**
 * One flat object serves all actions, so nearly every field is optional here. What an action
 * really needs is checked when the change is made, which lets a single incomplete change fail
 * without rejecting the whole list.
 */
const changeSchema = z.object({
  action: z.enum(['add', 'edit', 'move', 'archive', 'link_pull_request']),
  task: taskName.optional().describe('Task ID, such as "T-4". Omit for "add".'),
  version: z
    .int()
    .optional()
    .describe('The task version that you last read. Omit when you add a task.'),
  title: z.string().optional(),
  description: z.string().optional(),
  acceptance_criteria: z.array(z.string()).optional(),
  status: z.enum(STATUSES).optional().describe('For "move" and "add". Default: "backlog".'),
  pull_request: z.int().positive().optional().describe('The number, for "link_pull_request".'),
  repository: z
    .string()
    .optional()
    .describe('The pull request’s repository, such as "ann/notes". Default: the project’s.'),
});

type Change = z.output<typeof changeSchema>;

/**
 * The additional argument that each action requires. All actions except `add` also require the task and its version.
 */
const REQUIRED_ARGUMENTS: Partial<Record<Change['action'], keyof Change>> = {
  add: 'title',
  move: 'status',
  link_pull_request: 'pull_request',
};

function requireArgument(change: Change, name: keyof Change | undefined, hint = ''): void {
  // Compares with undefined, so an empty title passes here and is left to the service to judge. An
  // undefined `name` means that the action needs no additional argument, as with “edit” and
  // “archive”.
  if (name && change[name] === undefined) {
    throw new ToolRefusal(`The argument “${name}” is missing${hint}.`);
  }
}

function describeChange(change: Change): string {
  // Also runs for changes whose arguments haven't been checked, both in the permission request and
  // in failure messages. Every optional value therefore needs a fallback, such as “a task”.
  const { action, task = 'a task', title, status, pull_request } = change;
  switch (action) {
    case 'add':
      return `add “${title ?? ''}”`;
    case 'move':
      // Replaces only the first underscore, which is enough because no status has more than one:
      // “in_progress” becomes “in progress”.
      return `move ${task} to ${status?.replace('_', ' ') ?? 'another status'}`;
    case 'link_pull_request':
      return `link ${pull_request ? `#${pull_request}` : 'a pull request'} to ${task}`;
    default:
      return `${action} ${task}`;
  }
}

/**
 * Creates the request that tells the cloud service to change the task board. The request's path is relative to the URL
 * of the project's tasks.
 */
function createChangeRequest(
  change: Change,
  task: BoardTask | null,
  expected_version: number | undefined,
) {
  const { action, title, description, acceptance_criteria, status } = change;
  const texts = { title, description, acceptance_criteria };
  // A missing task means “add”. The path stays empty because new tasks are posted to the URL of
  // the task list itself.
  if (!task) return { method: 'POST' as const, path: '', body: { ...texts, status } };
  const path = `/${encodeURIComponent(task.id)}`;
  switch (action) {
    case 'move':
      return {
        method: 'POST' as const,
        path: `${path}/move`,
        body: { expected_version, target_status: status },
      };
    case 'archive':
      return { method: 'POST' as const, path: `${path}/archive`, body: { expected_version } };
    case 'link_pull_request':
      return {
        method: 'POST' as const,
        path: `${path}/pull-requests`,
        body: {
          expected_version,
          number: change.pull_request,
          repository_full_name: change.repository,
        },
      };
    default:
      // Only “edit” gets here, because “add” has already returned above.
      return { method: 'PATCH' as const, path, body: { expected_version, patch: texts } };
  }
}

/**
 * Creates the tools for the task board, which everyone in the project sees. `isAgentWorkingForCollaborator` returns
 * whether the agent works for a collaborator, who may have no access to the project's task board.
 */
export function createTaskBoardTools(
  projectId: string,
  cloudRequests: Pick<CloudRequests, 'json'>,
  isAgentWorkingForCollaborator: () => boolean,
): AgentTool[] {
  const tasksPath = `/projects/${encodeURIComponent(projectId)}/tasks`;

  async function readBoard(signal: AbortSignal): Promise<BoardTask[]> {
    try {
      const { tasks } = await cloudRequests.json({ path: `${tasksPath}?limit=200`, signal });
      return z.array(boardTask).parse(tasks);
    } catch (error) {
      // Turns the expected failures of the cloud into a refusal with a readable reason. Other
      // errors, such as tasks that don't match the schema, are passed on unchanged.
      if (error instanceof CloudRefusal || error instanceof CloudUnreachable) {
        throw new ToolRefusal(`The task board could not be read: ${error.message}`);
      }
      throw error;
    }
  }

  function find(tasks: BoardTask[], name: string | undefined): BoardTask {
    // Display IDs are compared in upper case, so “t-4” finds T-4.
    const matchingTask = tasks.find(({ display_id }) => display_id === name?.toUpperCase());
    if (matchingTask) return matchingTask;
    throw new ToolRefusal(
      name
        ? `The board has no task ${name}.`
        : 'The argument “task” is missing. Pass an ID such as "T-4".',
    );
  }

  /** Makes the changes one after the other, and returns a sentence about the result of each. */
  async function makeChanges(changes: Change[], signal: AbortSignal) {
    // Read once, before the first change. If this fails, nothing has been changed. A task added
    // during the call isn't in this list, so later changes in the same call can't refer to it.
    const tasks = await readBoard(signal);
    // For each task changed in this call, by internal ID: the version that the agent passed and
    // the one that the service returned last.
    const versions = new Map<string, { read: number | undefined; now: number }>();
    const said: string[] = [];
    let successCount = 0;
    for (const change of changes) {
      try {
        requireArgument(change, REQUIRED_ARGUMENTS[change.action]);
        const task = change.action === 'add' ? null : find(tasks, change.task);
        const earlier = task && versions.get(task.id);
        // Lets an agent use the version it read for several changes to one task. Example: it
        // passes 1 for an edit, and the service returns 2. The next change also passes 1, which
        // equals `read`, so 2 is sent. If it passes any other number, that number is sent as it
        // is, so the service can still detect changes by others.
        const expected = earlier?.read === change.version ? earlier?.now : change.version;
        if (task && expected === undefined) {
          requireArgument(change, 'version', ': read_task_board returns it');
        }
        const { path, ...request } = createChangeRequest(change, task, expected);
        const answer = await cloudRequests.json({ ...request, path: tasksPath + path, signal });
        // The answer to “archive” holds the task in a `task` property, while the other answers are
        // the task itself.
        const changed = boardTask.parse(change.action === 'archive' ? answer.task : answer);
        // Recorded only after success, so a refused change leaves the expected version as it was.
        versions.set(changed.id, { read: change.version, now: changed.version });
        said.push(
          `Done: ${describeChange(change)}. It is ${changed.display_id}, version ${changed.version}.`,
        );
        successCount += 1;
      } catch (error) {
        // Without a connection, the remaining changes aren't tried. If the request may have
        // arrived, the agent is told to read the board first, because simply repeating an “add”
        // could create the task twice.
        if (error instanceof CloudUnreachable) {
          const doubt = error.mayHaveArrived
            ? 'The change may have been saved anyway: read the board first.'
            : '';
          said.push(
            `Not done: ${describeChange(change)}, nor the changes after it. ${error.message} ${doubt}`,
          );
          break;
        }
        // Refusals concern a single change, so the loop goes on with the next one. Any other error
        // ends the whole call.
        if (!(error instanceof CloudRefusal || error instanceof ToolRefusal)) throw error;
        said.push(`Not done: ${describeChange(change)}. ${error.message}`);
      }
    }
    return { said, done: successCount };
  }

  return [
    defineTool({
      name: 'read_task_board',
      worksInFolder: false,
      onlyReads: true,
      description:
        'Read the project’s task board, which everyone in the project sees. Pass a task to get all its details.',
      input: z.object({ task: taskName.optional() }),
      // Asks on each call whom the agent works for, so the reach can differ between calls of the
      // same tool.
      view: ({ task }) => ({
        verb: 'Read',
        target: task ?? 'the task board',
        reach: isAgentWorkingForCollaborator() ? 'project' : 'look',
      }),
      async run({ task }, { signal }) {
        const tasks = await readBoard(signal);
        if (task) return { text: formatTask(find(tasks, task)) };
        return { text: formatTaskBoard(tasks), summary: `${tasks.length} tasks` };
      },
    }),
    defineTool({
      name: 'change_task_board',
      worksInFolder: false,
      description:
        'Add, edit, move and archive tasks of the project’s board, and link pull requests to them. An open pull request moves its task to review, a merged one to done. Read the board first to get the versions of tasks. Make all changes in one call.',
      input: z.object({ changes: z.array(changeSchema).min(1).max(MOST_CHANGES) }),
      view: ({ changes }) => ({
        verb: 'Change',
        target: `the task board: ${changes.map(describeChange).join(', ')}`,
        reach: 'project',
      }),
      // The call counts as failed if even one change wasn't made. Changes skipped after a lost
      // connection count too: if the second of four can't be sent, the summary is “1 of 4 done”.
      async run({ changes }, { signal }) {
        const { said, done } = await makeChanges(changes, signal);
        return {
          text: said.join('\n'),
          summary: `${done} of ${changes.length} done`,
          failed: done < changes.length,
        };
      },
    }),
  ];
}
