/*
 * Defines the HTTP routes for the tasks of a project, and keeps tasks in step with the pull
 * requests that they are linked to. A route that creates or changes a single task validates the
 * body, then hands the change as a function to `board.commit`, together with the name of the
 * activity. Pull requests in the service's own Git host reach their tasks through
 * `followPullRequest`, both when its caller reports a change and when the module starts.
 * Observations of pull requests that a client sends go through the reconcile route instead.
 */
import type { Context } from 'hono';
import { z } from 'zod';
import {
  createPullRequestStore,
  type PullRequest,
} from '../git-host/pull-requests/pull-request-store';
import { getHostedRepositoryName } from '../git-host/pull-requests/records';
import type { ProjectStore } from '../projects/project-store';
import { createProjectLookup } from '../projects/requested-project';
import { readBody } from '../request-body';
import { optional } from '../request-fields';
import type { CloudContext, CloudEnvironment, CloudServiceModule } from '../service-module';
import { findPullRequestToLink } from './pull-request-to-link';
import { createTaskUpdaterForPullRequests, observations } from './reported-pull-requests';
import { createTaskBoard } from './task-board';
import { createTaskStore, TASK_STATUSES, type Task } from './task-store';
import { textFields, validateTaskTextFields } from './task-texts';

/**
 * A client states the version of the task that it last saw, such as 1 for a new task. If the task
 * has changed since then, the request is refused with status 409.
 */
const version = z.object({ expected_version: z.number() });
const status = z.enum(TASK_STATUSES);
const createBody = textFields.extend({
  /** The client chooses the ID, so that a repeated request doesn't create a second task. */
  id: optional(z.uuid()),
  title: z.string(),
  status: status.default('backlog'),
});
const editBody = version.extend({ patch: textFields });
const moveBody = version.extend({ target_status: status });
const linkBody = version.extend({
  repository_full_name: optional(z.string().trim()),
  number: z.number().int().positive(),
});
const reconcileBody = z.object({ observations });

/** Manages the tasks of a project, which its members share. */
export function createTaskModule(context: CloudContext, projects: ProjectStore) {
  const { database, now } = context;
  const store = createTaskStore(database, now);
  const board = createTaskBoard(context, projects, store);
  const reconcile = createTaskUpdaterForPullRequests(context, store, board);
  const hosted = createPullRequestStore(database, now);
  const { projectOf } = createProjectLookup(context, projects);

  // The routes call this inside the function that they give to `board.commit`, so the version is
  // compared when the change is made and not earlier.
  const taskOf = (c: Context<CloudEnvironment>, { expected_version }: z.output<typeof version>) =>
    board.current(projectOf(c).id, c.req.param('task') ?? '', expected_version);

  const module: CloudServiceModule = {
    name: 'tasks',
    // Applies the stored state of each linked pull request again, which makes up for updates that
    // failed earlier. A link whose pull request can't be read is skipped.
    start() {
      for (const { project_id, number } of store.hostedPullRequests()) {
        const pullRequest = hosted.read(project_id, number);
        if (pullRequest) followPullRequest(pullRequest);
      }
    },
    routes(app) {
      app.get('/projects/:id/tasks', (c) => c.json({ tasks: board.list(projectOf(c).id) }));

      app.post('/projects/:id/tasks', (c) => {
        const { id } = projectOf(c);
        const { id: givenId, status, ...given } = readBody(c, createBody);
        const taskId = `task_${givenId ?? crypto.randomUUID()}`;
        const existingTask = store.inProject(taskId, id);
        // A repeated request gets the task in its present state. Its texts are neither validated
        // nor stored, and no second `created` activity is committed.
        if (existingTask) return c.json(board.describe(existingTask));
        // The defaults come first, so that validated fields replace them. A request with only a
        // title gets no description and an empty JSON list of criteria.
        const texts = {
          title: '',
          description: null,
          acceptance_criteria: '[]',
          ...validateTaskTextFields(given),
        };
        return c.json(board.commit('created', () => store.add(id, taskId, status, texts)));
      });

      app.patch('/projects/:id/tasks/:task', (c) => {
        const body = readBody(c, editBody);
        const texts = validateTaskTextFields(body.patch);
        return c.json(board.commit('updated', () => store.change(taskOf(c, body), texts)));
      });

      app.post('/projects/:id/tasks/:task/move', (c) => {
        const body = readBody(c, moveBody);
        const changes = { status: body.target_status };
        return c.json(board.commit('moved', () => store.change(taskOf(c, body), changes)));
      });

      app.post('/projects/:id/tasks/:task/archive', (c) => {
        const body = readBody(c, version);
        // Archiving sets a flag on the task instead of deleting it. Note that the response wraps
        // the result in `task`, unlike the routes for editing and moving.
        const archive = () => store.change(taskOf(c, body), { is_archived: 1 });
        return c.json({ task: board.commit('archived', archive) });
      });

      app.post('/projects/:id/tasks/:task/pull-requests', (c) => {
        const project = projectOf(c);
        const body = readBody(c, linkBody);
        const { repository_full_name, number } = body;
        const link = () => {
          const task = taskOf(c, body);
          const newLink = findPullRequestToLink(project, repository_full_name, number, hosted);
          // The link must be stored before `takeHosted` runs, because that function finds the
          // tasks through their links. An open pull request can thus move a task from `backlog` to
          // `review` in the same request.
          store.link(task.id, newLink);
          const pullRequest = newLink.provider === 'vostrel' && hosted.read(project.id, number);
          const moved = pullRequest && takeHosted(pullRequest).find(({ id }) => id === task.id);
          // If the pull request didn't change this task, an empty change supplies the task that is
          // passed back to `board.commit`.
          return moved || store.change(task, {});
        };
        return c.json(board.commit('linked', link));
      });

      app.post('/projects/:id/tasks/reconcile-pr-state', (c) => {
        const { id } = projectOf(c);
        return c.json(reconcile(id, readBody(c, reconcileBody).observations));
      });
    },
  };

  /** Updates the tasks that are linked to a pull request in Vostrel Git, and returns the changed tasks. */
  const takeHosted = ({ project_id, number, state, title }: PullRequest) =>
    store
      .linksTo('vostrel', getHostedRepositoryName(project_id), number)
      .flatMap((link) => board.take(link, { state, title, url: null }) ?? []);

  function followPullRequest(pullRequest: PullRequest): void {
    try {
      // All linked tasks change in one transaction, so a failure leaves none of them half updated.
      // Members are told afterwards, so they never hear of a change that was rolled back.
      const changed: Task[] = database.transaction(() => takeHosted(pullRequest))();
      for (const task of changed) board.tell(task, 'moved');
    } catch (error) {
      // The pull request itself was stored, so the request doesn't fail. The next start of the service updates the
      // tasks.
      console.error('[cloud] The tasks of a pull request could not be updated:', error);
    }
  }

  return {
    module,
    /**
     * Updates the tasks that are linked to a pull request in Vostrel Git. Must be called after each change of the pull
     * request.
     */
    followPullRequest,
  };
}
