/*
 * Tests the publish flow from the click to the deployment, with mocks for its steps: looking at
 * the project, listing saved files, confirming, and sending. The flow and the deployment list are
 * separate objects that both have to enter a project. Many tests switch project or folder inside a
 * mocked step, to check that a result reaches the place it belongs to and not whatever is on
 * screen. The stubbed service returns `runs`, which tests reassign to make a deployment appear.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { stubCloudService } from '../../services/cloud/service-fixture';
import { deleteUnsentTexts } from '../../services/kept-texts/kept-texts-fixture';
import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { waitingAlerts } from '../../services/show-alert';
import { publishFailureForLatest, type WorkToPublish } from './publish-flow';
import { createPublishingState } from './publishing-fixture';
import { getPublishLimitError } from './use-publish-allowance';

/**
 * Tests that need another project or folder copy this and override a field, so the rest stays
 * equal.
 */
const place: WorkToPublish = {
  projectId: 'p1',
  projectName: 'Shop',
  projectPath: '/shop',
  cloudConversationId: null,
  baseBranch: 'main',
  mergesInto: 'main',
};
let runs: object[];
// The handler reads `runs` on each request, so assigning a new array changes the next answer
// without another stub.
beforeEach(() => {
  runs = [];
  stubCloudService(() => ({ runs }));
});
// A publish leaves a kept text behind while it is unfinished, which a later test could take for an
// interrupted publish.
afterEach(() => {
  deleteUnsentTexts();
  vi.unstubAllGlobals();
});

/**
 * Builds a new state each time, so a second call in one test acts as a restart of the app. The
 * mocks are returned beside the flow.
 */
function open() {
  const { publishing, inputs } = createPublishingState();
  publishing.deployments.enter('p1');
  publishing.flow.enter('p1', place);
  return { ...inputs, flow: publishing.flow };
}

it('nothing is published if the user cancels the confirmation or opens another project in the meantime', async () => {
  const { flow, confirm, reveal, send } = open();
  confirm.mockResolvedValueOnce(false);
  await flow.publish();
  // Takes the first argument of the first call. The cast is needed because the mock's type doesn't
  // describe its arguments.
  const [[question]] = confirm.mock.calls as unknown as [[string]];
  expect(question).toMatch(
    /^Publish Shop\?\n\nYour changes will be merged into main\. The app will be published .*$/,
  );
  expect([reveal, send].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);

  // The user opens another project before confirming. Neither project should be published.
  confirm.mockImplementationOnce(async () => {
    // Switches while the confirmation is still pending, then confirms, so the flow must compare
    // the place again after waiting.
    flow.enter('p2', { ...place, projectId: 'p2' });
    return true;
  });
  await flow.publish();
  expect(send).not.toHaveBeenCalled();
});

it('the confirmation before publishing lists the files and commits that publishing affects', async () => {
  const { flow, confirm, reveal, look, listSaved } = open();
  look.mockRejectedValueOnce(new Error('This project has no page.'));
  await flow.publish();
  // A failed look ends the attempt before the user is asked, since the question would lack facts.
  // The panel is revealed to show the error.
  expect(confirm).not.toHaveBeenCalled();
  expect(reveal).toHaveBeenCalled();
  expect(flow.getState()).toMatchObject({
    isPublishing: false,
    failure: { message: 'This project has no page.' },
  });

  // The list of saved files is required as well: its failure stops publishing rather than dropping
  // the warning.
  listSaved.mockRejectedValueOnce(new Error('The cloud service didn’t respond.'));
  await flow.publish();
  expect(confirm).not.toHaveBeenCalled();
  expect(flow.getState()).toMatchObject({
    failure: { message: 'The cloud service didn’t respond.' },
  });

  // The counts exceed the listed names on purpose. Five files with two named give "3 more", and
  // three commits with two subjects give "1 more".
  look.mockResolvedValueOnce({
    isApp: false,
    changes: { names: ['a.ts', 'b.ts'], count: 5 },
    isSent: true,
    mergesInto: 'main',
    takesAlong: { branch: 'spike', subjects: ['Try a cart', 'Add colors'], count: 3 },
  });
  listSaved.mockResolvedValueOnce(['guests.db', 'uploads']);
  await flow.publish();
  // The two failed attempts never asked, so the first recorded question belongs to this one.
  const [[question]] = confirm.mock.calls as unknown as [[string]];
  expect(question).toMatch(
    /won’t be available in the new version: guests\.db, uploads\. .* saves them in DATA_DIR\.$/,
  );
  expect(question).toContain(
    'merged into main, together with 3 commits from spike: “Try a cart”, “Add colors” and 1 more.',
  );
  expect(question).toContain(
    'These files will be committed and pushed to GitHub: a.ts, b.ts and 3 more.',
  );
  expect(question).toMatch(
    /Vostrel will build this project .* but your changes will still be merged into main\.$/m,
  );

  // The commit is on the target branch itself, so the text names no source branch, and a count of
  // 1 gives "a commit".
  const own = { branch: 'main', subjects: ['Try a cart'], count: 1 };
  for (const [mergesInto, told] of [
    ['main', 'merged into main, together with a commit not yet on GitHub: “Try a cart”.'],
    [null, 'Vostrel will also push a commit not yet on GitHub: “Try a cart”.'],
  ] as const) {
    look.mockResolvedValueOnce({
      isApp: true,
      changes: null,
      isSent: true,
      mergesInto,
      takesAlong: own,
    });
    await flow.publish();
    // Looks at the last call, because the mock keeps the earlier questions.
    expect(confirm.mock.lastCall).toEqual([expect.stringContaining(told), 'Publish', 'primary']);
  }
});

it('publishing is canceled if the chat moves to another folder before the user confirms', async () => {
  const { flow, confirm, reveal, send } = open();
  // Same project, different folder: comparing project IDs alone would miss this move.
  const moved = { ...place, projectPath: '/shop-worktrees/a' };
  confirm.mockImplementationOnce(async () => {
    flow.enter('p1', moved);
    return true;
  });
  await flow.publish();
  expect(send).not.toHaveBeenCalled();
  expect(reveal).toHaveBeenCalled();
  // Unlike a switch to another project, this leaves the user in the same project, so an error
  // explains why nothing happened.
  expect(flow.getState().failure?.message).toMatch(/Click Publish again\.$/);

  await flow.publish();
  // The second attempt uses the folder that is now open, and its success clears the earlier error.
  expect(send).toHaveBeenCalledWith(moved);
  expect(flow.getState().failure).toBeNull();
});

it('if publishing fails while another chat or project is on screen, the user sees an alert', async () => {
  const { flow, reveal, send } = open();
  const other = { ...place, projectPath: '/shop-worktrees/b' };
  // Moves to the other chat after sending has begun, so the failure arrives when its own chat is
  // off screen.
  send.mockImplementationOnce(async () => {
    flow.enter('p1', other);
    throw new Error('No connection');
  });
  await flow.publish();
  expect(reveal).toHaveBeenCalledTimes(1);
  expect(waitingAlerts.getSnapshot()).toEqual(['Shop was not published\nNo connection']);
  // Empties the shared queue, so the later check sees just the second alert.
  waitingAlerts.publish([]);
  // The failure belongs to a chat that isn't on screen, so it must not be shown.
  expect(flow.getState().failure).toBeNull();
  // The failure is kept for its folder: it shows on return, is hidden in the other chat, and
  // survives leaving the project.
  flow.enter('p1', place);
  expect(flow.getState().failure?.message).toBe('No connection');
  flow.enter('p1', other);
  expect(flow.getState().failure).toBeNull();
  flow.enter(null, null);
  flow.enter('p1', place);
  expect(flow.getState().failure?.message).toBe('No connection');

  send.mockImplementationOnce(async () => {
    flow.enter('p2', { ...place, projectId: 'p2' });
    throw new Error('It conflicts with main.');
  });
  await flow.publish();
  // The project on screen is now p2, so the failure of p1 goes to the alert alone.
  expect(flow.getState().failure).toBeNull();
  expect(waitingAlerts.getSnapshot()).toEqual(['Shop was not published\nIt conflicts with main.']);
});

it('the error of a failed publish disappears when there is a newer deployment', async () => {
  const { flow, deployments, refusalFor, send } = open();
  // A text from this mock refuses the publish, so the flow fails before anything is sent.
  refusalFor.mockReturnValueOnce('All slots are used.');
  const time = new Date().toISOString();
  const run = { project_id: 'p1', status: 'queued', created_at: time, updated_at: time };
  runs = [{ ...run, id: 'r0' }];
  await flow.publish();
  await deployments.refresh();
  // Combines the stored failure with the latest deployment's ID, so a failure can be hidden
  // without being deleted from the state.
  const shown = () => publishFailureForLatest(flow.getState(), deployments.latest()?.id);
  expect([shown(), send.mock.calls.length]).toEqual(['All slots are used.', 0]);

  // With r0 as the latest run the error still shows. Putting r1 in front makes r0 outdated, and
  // the error with it.
  runs = [{ ...run, id: 'r1' }, ...runs];
  await deployments.refresh();
  expect(shown()).toBeNull();

  send.mockResolvedValueOnce('Your folder is behind.');
  await flow.publish();
  // Compares the whole state: a successful publish clears the old failure and keeps the returned
  // text as a notice.
  expect(flow.getState()).toEqual({
    isLooking: false,
    isPublishing: false,
    failure: null,
    notice: 'Your folder is behind.',
  });
  deployments.enter(null);
});

it('publishing counts as pending until the deployment appears in the list', async () => {
  vi.useFakeTimers();
  const { flow, deployments, send } = open();
  // The promise's executor replaces this at once, so the test can finish sending at a moment of
  // its choice.
  let end = () => {};
  send.mockReturnValueOnce(
    new Promise((resolve) => {
      end = () => resolve(null);
    }),
  );
  const published = flow.publish();
  const isQueuing = () => flow.isWaitingForDeployment(deployments.getState().runs);
  await vi.advanceTimersByTimeAsync(2000);
  expect(isQueuing()).toBe(true);
  const time = new Date().toISOString();
  runs = [{ id: 'r1', project_id: 'p1', status: 'live', created_at: time, updated_at: time }];
  // Nothing calls `refresh` here. Advancing the clock is enough for the list to pick up r1.
  await vi.advanceTimersByTimeAsync(2000);
  // Waiting ends when the run is listed, even though sending hasn't finished, so the two flags
  // differ for a while.
  expect([isQueuing(), flow.getState().isPublishing]).toEqual([false, true]);
  end();
  await published;
  deployments.enter(null);
  vi.useRealTimers();
});

it('a publish continues while the user visits another project', async () => {
  vi.useFakeTimers();
  const { flow, deployments, send } = open();
  let end = (_notice: string) => {};
  const handOver = () =>
    new Promise<string>((resolve) => {
      end = resolve;
    });
  const visitOther = () => {
    deployments.enter('p2');
    flow.enter('p2', { ...place, projectId: 'p2' });
  };
  const comeBack = () => {
    deployments.enter('p1');
    flow.enter('p1', place);
  };
  send.mockImplementationOnce(handOver);
  // Not awaited, because `send` stays pending until `end` is called.
  let published = flow.publish();
  // Lets the pending promises settle, so the flow reaches `send` before the user leaves.
  await vi.advanceTimersByTimeAsync(0);
  visitOther();
  expect(flow.getState().isPublishing).toBe(false);
  comeBack();
  expect([flow.getState().isPublishing, flow.isWaitingForDeployment([])]).toEqual([true, true]);
  // The first publish is still running, so this call must return without sending again.
  await flow.publish();
  expect(send).toHaveBeenCalledOnce();
  // The fake clock moves dates too, so the run is created one second after publishing began.
  await vi.advanceTimersByTimeAsync(1000);
  const time = new Date().toISOString();
  runs = [{ id: 'r1', project_id: 'p1', status: 'live', created_at: time, updated_at: time }];
  await vi.advanceTimersByTimeAsync(2000);
  expect(deployments.latest()?.id).toBe('r1');
  end('');
  await published;
  expect(flow.getState().isPublishing).toBe(false);

  send.mockImplementationOnce(handOver);
  published = flow.publish();
  await vi.advanceTimersByTimeAsync(0);
  visitOther();
  // Sending finishes while p2 is on screen. The notice must wait for p1 and appear there on
  // return.
  end('Your folder is behind.');
  await published;
  expect(flow.getState().notice).toBeNull();
  comeBack();
  expect(flow.getState()).toMatchObject({ isPublishing: false, notice: 'Your folder is behind.' });
  deployments.enter(null);
  vi.useRealTimers();
});

it('after a restart or sign-in, the user sees an error if publishing was interrupted before a deployment began', async () => {
  const time = new Date().toISOString();
  const run = { id: 'r1', project_id: 'p1', status: 'live', created_at: time, updated_at: time };
  // Interrupts a publish, starts again with `found` as the list of runs, and returns the error
  // that the user then sees.
  const tellsWith = async (found: object[]) => {
    runs = [];
    const { flow, send } = open();
    const save = vi.spyOn(getUnsentTexts(), 'save');
    send.mockImplementationOnce(async () => {
      // The record of the publish has to be saved before sending begins, or an interruption during
      // sending would leave no trace.
      expect(save).toHaveBeenCalledOnce();
      save.mockRestore();
      // Logs out before the error is thrown, so the failure isn't shown now and the kept record
      // decides after the restart.
      flow.handleLogout();
      throw new Error('Sign in before publishing.');
    });
    await flow.publish();
    expect(flow.getState().failure).toBeNull();
    runs = found;
    const next = open();
    await next.deployments.refresh();
    // The record is removed in both cases, once the list has shown whether a deployment began.
    await vi.waitFor(() => expect(getUnsentTexts().list('publish')).toEqual([]));
    return next.flow.getState().failure?.message;
  };
  // With no run, the publish counts as interrupted. With r1 in the list, a deployment did begin
  // and there is no error.
  expect(await tellsWith([])).toMatch(/^The publish was interrupted when/);
  expect(await tellsWith([run])).toBeUndefined();
});

it('after a failed publish, the user can publish again while the list of deployments is still loading', async () => {
  const { flow, deployments, send } = open();
  await deployments.refresh();
  // From here on, requests never finish, which stands for a list that is still loading.
  stubCloudService(() => new Promise(() => {}));
  send.mockRejectedValueOnce(new Error('No connection'));
  // Not awaited, since the promise could stay pending along with the list. The test waits for the
  // visible state instead.
  void flow.publish();
  await vi.waitFor(() => expect(flow.getState().failure?.message).toBe('No connection'));
  expect(flow.getState().isPublishing).toBe(false);
  void flow.publish();
  await vi.waitFor(() => expect(send).toHaveBeenCalledTimes(2));
  deployments.enter(null);
});

it('if the plan allows no further published projects, the error names the plan and those projects', () => {
  const allowance = {
    plan_name: 'Free',
    limit: 1,
    available: 0,
    projects: [{ project_id: 'p2', project_name: 'Notes' }],
  };
  expect(getPublishLimitError(allowance, 'p1')).toBe(
    'Free plan: all 1 publish slots are used by Notes. Unpublish an existing app before publishing this project.',
  );
  // p2 already holds the slot, so publishing it again needs no further one.
  expect(getPublishLimitError(allowance, 'p2')).toBeNull();
  // A limit of null means that the plan sets none.
  expect(getPublishLimitError({ ...allowance, limit: null, available: 1 }, 'p1')).toBeNull();
});
