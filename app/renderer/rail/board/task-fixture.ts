/*
 * Fakes the cloud service's task endpoints in memory, so that tests can run the real store and
 * board against them. Requests are told apart by path and method, and they read and change one
 * shared `board` object. A test holds the same object: it edits tasks behind the store's back,
 * sets `isAway` to break the connection, or replaces `listing` to delay task lists.
 */
import {
  createServiceResponse,
  type SentRequest,
  stubCloudService,
} from '../../services/cloud/service-fixture';

export interface ServiceTask {
  id: string;
  project_id: string;
  sequence: number;
  display_id: string;
  title: string;
  description: string | null;
  acceptance_criteria: string[];
  status: string;
  position: string;
  version: number;
  implementation_refs: object[];
  updated_at: string;
}

export const createServiceTask = (
  sequence: number,
  changes: Partial<ServiceTask> = {},
): ServiceTask => ({
  id: `task-${sequence}`,
  project_id: 'shop',
  sequence,
  display_id: `T-${sequence}`,
  title: `Task ${sequence}`,
  description: null,
  acceptance_criteria: [],
  status: 'backlog',
  position: `0${sequence}`,
  version: 1,
  implementation_refs: [],
  updated_at: '2026-01-01T10:00:00Z',
  ...changes,
});

/** Simulates the cloud service's tasks. Tests can change `board` to simulate changes by another user. */
export function stubTasksService(...tasks: ServiceTask[]) {
  const board = { tasks, isAway: false, listing: Promise.resolve() };

  function change({ path, body }: SentRequest) {
    const { expected_version, patch, target_status } = body as {
      expected_version: number;
      patch?: object;
      target_status?: string;
    };
    const task = board.tasks.find(({ id }) => path.includes(`/tasks/${id}`));
    if (!task) return createServiceResponse({ error: { message: 'Task not found.' } }, 404);
    // Nothing is changed on a mismatch. If a test has raised the version to 2, a request that
    // still expects 1 gets a 409, and the task keeps its fields.
    if (task.version !== expected_version) {
      const message = 'This task has changed. Check it, then try again.';
      return createServiceResponse({ error: { message } }, 409);
    }
    Object.assign(task, patch, target_status && { status: target_status });
    task.version += 1;
    if (!path.endsWith('/archive')) return { ...task };
    board.tasks = board.tasks.filter((other) => other !== task);
    return { task };
  }

  function add({ body }: SentRequest) {
    const { id, title } = body as { id: string; title: string };
    // An ID that is already known returns the existing task, so sending a creation twice adds one
    // task.
    const known = board.tasks.find((task) => task.id === id);
    const task = known ?? createServiceTask(board.tasks.length + 1, { id, title });
    if (!known) board.tasks.push(task);
    return { ...task };
  }

  const service = stubCloudService(async (request) => {
    if (board.isAway) throw new TypeError('Failed to fetch');
    // This must come before the general `change` branch, which would look for a task ID in the
    // path.
    if (request.path.endsWith('/reconcile-pr-state')) return { committed: false, results: [] };
    if (request.path.endsWith('/tasks') && request.method === 'POST') return add(request);
    if (request.method !== 'GET') return change(request);
    await board.listing;
    // For `/projects/shop/tasks`, the part at index 2 is `shop`, because the leading slash makes
    // the first part empty.
    const project = request.path.split('/')[2];
    return {
      tasks: board.tasks.filter(({ project_id }) => project_id === project).map((t) => ({ ...t })),
    };
  });
  return { ...service, board };
}
