/*
 * Exercises the task endpoints over HTTP against one running service that all tests here share.
 * `newProject` creates a fresh project and points the shared `base` and `projectId` at it, and
 * helpers such as `add`, `list` and `move` read `base` at the time of the call. Each test
 * therefore has to set `base` before it uses a helper, and the tests must run one after the other.
 * The first group covers the board itself, the second the way in which pull requests change the
 * status of a linked task.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { eventually } from '../../../tests/eventually';
import { addTestProjectMember, createHostedTestProject } from '../git-host/git-host-fixture';
import {
  startTestService,
  subscribeAndCollectMessages,
  type TestCaller,
  type TestService,
} from '../test-service';

let service: TestService;
let host: TestCaller;
let guest: TestCaller;
let base: string;
let projectId: string;

beforeAll(async () => {
  service = await startTestService();
  host = await service.signIn('host');
  guest = await service.signIn('collaborator');
});
afterAll(() => service.close());

async function newProject(name: string) {
  const { id } = await host.json<{ id: string }>('POST', '/projects', { name });
  projectId = id;
  base = `/projects/${id}/tasks`;
}

interface Task {
  id: string;
  display_id: string;
  title: string;
  status: string;
  position: string;
  version: number;
}

const add = (title: string, more = {}) => host.json<Task>('POST', base, { title, ...more });
const list = async (who = host) =>
  (await who.json<{ tasks: Task[] }>('GET', `${base}?limit=200`)).tasks;
const titles = async () => (await list()).map(({ title }) => title);
/**
 * Returns the raw response instead of throwing an error, since some tests expect a refusal. The
 * expected version comes from the given object, so a task that was read before a later change
 * sends an outdated one.
 */
const move = (who: TestCaller, { id, version }: Task, target_status: string) =>
  who.request('POST', `${base}/${id}/move`, { expected_version: version, target_status });
const statusOf = async ({ id }: Task) => (await list()).find((task) => task.id === id)?.status;

/**
 * Joins the status and the message, as in `409 This task has changed. …`, so that one assertion
 * checks both. Needs a response whose body has an `error` object.
 */
async function refusal(answer: Response) {
  const { error } = (await answer.json()) as { error: { message: string } };
  return `${answer.status} ${error.message}`;
}

describe('the tasks of a project', () => {
  it('are numbered, and go to the end of the column to which they are moved', async () => {
    await newProject('order');
    const first = await add('  Read\nnotes ');
    expect(first).toMatchObject({
      display_id: 'T-1',
      title: 'Read notes',
      description: null,
      status: 'backlog',
      version: 1,
      implementation_refs: [],
    });
    // Both requests use the same ID, as if the client had repeated the request because it got no response.
    const id = crypto.randomUUID();
    expect(await add('Second', { id })).toEqual(await add('Second', { id }));
    // A move to the column that the task is already in leaves it before `Second`, but still raises
    // its version to 2, which the next move has to state.
    await move(host, first, 'backlog');
    expect(await titles()).toEqual(['Read notes', 'Second']);
    await move(host, { ...first, version: 2 }, 'done');
    const tasks = await list();
    expect(tasks.map(({ title }) => title)).toEqual(['Second', 'Read notes']);
    // The set has one element only if all position strings are equally long. As text, `10` would
    // sort before `9`; equal lengths rule out that kind of mistake.
    expect(new Set(tasks.map(({ position }) => position.length)).size).toBe(1);
  });

  it('cannot be changed by a client that has missed an earlier change, and every member is notified of changes', async () => {
    await newProject('together');
    await addTestProjectMember(host, guest, projectId);
    // The subscription has to be ready before the task is added, because only messages from then
    // on are collected.
    const { heard, close } = await subscribeAndCollectMessages(
      service,
      guest,
      `chat:user:${guest.id}`,
    );
    const task = await add('Shared');
    expect((await move(guest, task, 'review')).status).toBe(200);
    // `task` still has version 1, while the guest's move has raised the stored version to 2. The
    // host's request is refused, and the status remains `review`.
    expect(await refusal(await move(host, task, 'done'))).toBe(
      '409 This task has changed. Check it, then try again.',
    );
    expect(await statusOf(task)).toBe('review');
    // The messages arrive over a websocket, independently of the HTTP responses, so the check is
    // repeated. The array must have exactly two entries, one for each successful change.
    await eventually(() =>
      expect(heard.filter(({ type }) => type === 'tasks_changed')).toMatchObject([
        { project_id: projectId, task_id: task.id, task_version: 1, activity_type: 'created' },
        { task_version: 2, activity_type: 'moved', status: 'review' },
      ]),
    );
    close();
  });

  it('disappear from the board when they are archived, and are deleted with their project', async () => {
    await newProject('archive');
    const task = await add('Gone');
    await host.json('POST', `${base}/${task.id}/archive`, { expected_version: 1 });
    expect(await list()).toEqual([]);
    // The archived task keeps its number, so the next task becomes T-2 although the board is
    // empty.
    expect((await add('Next')).display_id).toBe('T-2');
    await host.json('DELETE', `/projects/${projectId}`);
    expect((await host.request('GET', base)).status).toBe(404);
  });

  it('are hidden from other users and other projects', async () => {
    await newProject('mine');
    const task = await add('Private');
    const own = base;
    await newProject('other');
    // Covers two cases: the guest isn't a member of the project that contains the task, and the
    // host addresses the task through another project of their own. `base` already points to that
    // other project here.
    for (const [who, path] of [
      [guest, own],
      [host, base],
    ] as const) {
      const edit = { expected_version: 1, patch: { title: 'Taken' } };
      expect((await who.request('PATCH', `${path}/${task.id}`, edit)).status).toBe(404);
    }
    expect((await guest.request('GET', own)).status).toBe(404);
    // Points `list` back to the first project. The old title and version 1 show that neither edit
    // was applied.
    base = own;
    expect(await list()).toEqual([expect.objectContaining({ title: 'Private', version: 1 })]);
  });

  it.each([
    ['a blank title', { title: ' \n ' }, 'A task needs a title.'],
    ['a title of 10,000 characters', { title: 'a'.repeat(10_000) }, /title is too long/],
    ['a long description', { title: 'a', description: 'a'.repeat(30_000) }, /too long/],
  ])('are refused with %s', async (_, given, reason) => {
    await newProject('texts');
    const answer = await host.request('POST', base, given);
    // `toMatch` searches for a string as a substring and for a regular expression as a pattern, so
    // neither kind of reason has to mention the status in front of the message.
    expect(await refusal(answer)).toMatch(reason);
    expect(await list()).toEqual([]);
  });

  it('are shown without the oldest completed ones if there are more than 200', async () => {
    await newProject('many');
    // Waiting for each request fixes the order of the tasks. Tasks 1 to 3 are completed, and 201
    // is one more than the list may hold, so only `Task 1` is left out and `Task 2` comes first.
    for (let n = 1; n <= 201; n += 1)
      await add(`Task ${n}`, { status: n < 4 ? 'done' : 'backlog' });
    const shown = await titles();
    expect(shown).toHaveLength(200);
    expect(shown[0]).toBe('Task 2');
  });
});

describe('a pull request', () => {
  // Reports pull request 7 the way a client would after looking at it. The current version is read
  // first, so that the report isn't outdated. The repository name differs in case from the one
  // that is linked below, and still has to match it.
  const see = async ({ id }: Task, state: 'open' | 'closed', merged = false) => {
    const task = (await list()).find((candidate) => candidate.id === id);
    const observation = {
      task_id: id,
      task_version: task?.version,
      repository_full_name: 'Ann/Notes',
      number: 7,
      available: true,
      state,
      merged,
      url: 'https://github.com/ann/notes/pull/7',
      title: 'Add notes',
      head_sha: null,
    };
    return host.json<{ committed: boolean; results: { outcome: string }[] }>(
      'POST',
      `${base}/reconcile-pr-state`,
      { observations: [observation] },
    );
  };

  it('updates its task’s status only when the state of the pull request has changed', async () => {
    await newProject('github');
    const task = await add('Take notes');
    expect((await see(task, 'open')).results).toMatchObject([{ outcome: 'not_linked' }]);
    await host.json('POST', `${base}/${task.id}/pull-requests`, {
      expected_version: 1,
      repository_full_name: 'ann/notes',
      number: 7,
    });
    expect(await see(task, 'open')).toMatchObject({
      committed: true,
      results: [{ outcome: 'moved', from_status: 'backlog', to_status: 'review' }],
    });
    expect(await see(task, 'open')).toMatchObject({ committed: false });
    await see(task, 'closed', true);
    const [merged] = await list();
    expect(merged).toMatchObject({
      status: 'done',
      implementation_refs: [{ number: 7, title: 'Add notes', state: 'closed', merged: true }],
    });
    // A member moves the task by hand after the merge. Reporting the same merged state again must
    // not undo that decision.
    await move(host, merged as Task, 'in_progress');
    await see(task, 'closed', true);
    expect(await statusOf(task)).toBe('in_progress');
  });

  it('that is merged in Vostrel Git marks the linked task as done', async () => {
    const project = await createHostedTestProject(host, 'hosted');
    base = `/projects/${project.id}/tasks`;
    const origin = project.address(await project.mint());
    await project.commit('notes.txt', 'first');
    await project.git('push', '--quiet', origin, 'main');
    await project.git('switch', '--quiet', '--create', 'more');
    await project.commit('more.txt', 'more');
    await project.git('push', '--quiet', origin, 'more');
    const proposal = { action: 'create', head: 'more', base: 'main', title: 'More', body: '' };
    const { number } = (await project.ask(host, proposal)).body;

    const task = await add('More notes');
    // Both calls can state version 1, because the refused link to number 99 leaves the task
    // unchanged.
    const link = (wanted: number) =>
      host.request('POST', `${base}/${task.id}/pull-requests`, {
        expected_version: 1,
        number: wanted,
      });
    expect(await refusal(await link(99))).toMatch(/^422 .*no pull request #99/);
    expect((await link(number)).status).toBe(200);
    expect(await statusOf(task)).toBe('review');
    // Pushing `more` to `main` merges the pull request while every update of `tasks` fails, so the
    // task stays in `review`. The start after the restart then makes up for the missed update.
    await service.refuseWrite('UPDATE ON tasks', async () => {
      await project.git('push', '--quiet', origin, 'more:main');
      await project.ask(host, { action: 'get', number });
    });
    expect(await statusOf(task)).toBe('review');
    await service.restart();
    expect(await statusOf(task)).toBe('done');
    await project.remove();
  });
});
