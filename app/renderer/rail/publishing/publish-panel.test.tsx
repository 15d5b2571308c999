/*
 * Tests the whole publishing panel against a stubbed cloud service, from the list of runs to the
 * banners, dialogs and tabs. `show` renders the panel for project p1 and returns the stores and
 * mocks that a test needs. A test changes the server's state by assigning `runs` and then calls
 * `deployments.refresh()`, which makes the panel load the new list. Newer runs go to the front of
 * the array, because the panel treats the first run as the latest.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { RightRailBodyProps } from '../../screen-interfaces';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import type { PanelTabs } from '../panel-tabs';
import { PanelTabsProvider } from '../panel-tabs-context';
import { PublishPanel } from './publish-panel';
import type { PublishTab } from './publish-panel-tabs';
import { PublishingProvider } from './publishing-context';
import { createPublishingState } from './publishing-fixture';

/**
 * Resolves to true, meaning that the site was opened in the side panel, so the panel doesn't fall
 * back to opening the URL elsewhere.
 */
const openSite = vi.fn(async () => true);
const browser = { subscribe: () => () => {}, getView: () => null };
/**
 * Has just the members that these tests reach, hence the cast.
 */
const tabs = { openSite, browser } as unknown as PanelTabs;

/**
 * Builds a run as the service sends it. `fields` comes last and can replace the defaults, such as
 * `updated_at`. The commit starts with the ID, so the tests can find the button of run r1 by a
 * name that starts with `r1-`.
 */
const run = (id: string, fields: object) => ({
  id,
  project_id: 'p1',
  commit_sha: `${id}-0123456789abcdef`,
  created_at: '2026-05-01T10:00:00Z',
  updated_at: '2026-05-01T10:00:00Z',
  ...fields,
});
/**
 * What the service answers when a test has no answer of its own for a path.
 */
let runs: object[];
/**
 * Does nothing until `show` replaces it, so the cleanup also works for a test that fails before
 * that.
 */
let leave = () => {};

beforeEach(() => {
  runs = [];
});
afterEach(() => {
  // Unmounts the panel before the store leaves the project, so no mounted component reacts to that
  // change.
  cleanup();
  leave();
  vi.unstubAllGlobals();
});

/**
 * Renders the panel and waits for the first list. `answer` can take over single requests by path;
 * null leaves the request to the default list. `isOwner` also decides whether publishing is
 * offered and allowed.
 */
async function show(answer: (path: string) => unknown = () => null, isOwner = true) {
  // Reads `runs` at each request and not once, so a later assignment takes effect at the next
  // refresh.
  const service = stubCloudService(({ path }) => answer(path) ?? { runs });
  const repair = vi.fn(async () => {});
  const { publishing, inputs } = createPublishingState({
    isOwner,
    isOffered: isOwner,
    canPublish: isOwner,
    help: { repair },
  });
  // The store must have entered the project before the panel renders, because the panel only
  // subscribes to it and refreshes it.
  publishing.deployments.enter('p1');
  leave = () => publishing.deployments.enter(null);
  const props = { projectId: 'p1', projectName: 'Shop', isPanelActive: true } as RightRailBodyProps;
  // Without an argument, the focus is the same object as before, so the panel doesn't take it for
  // a new request to switch tabs.
  const panel = (focus = publishing.focus) => (
    <PanelTabsProvider value={tabs}>
      <PublishingProvider value={{ ...publishing, focus }}>
        <PublishPanel {...props} />
      </PublishingProvider>
    </PanelTabsProvider>
  );
  const { rerender } = render(panel());
  // The panel shows a skeleton until the list has loaded. Waiting for the table lets each test
  // start from a loaded list.
  await screen.findByRole('table', { name: 'Publish history' });
  // Passes a new focus object for the same project, which is how something outside the panel makes
  // it switch tabs.
  const turnTo = (tab: PublishTab) => rerender(panel({ projectId: 'p1', tab, count: 1 }));
  return { ...service, ...inputs, flow: publishing.flow, repair, turnTo };
}

it('a failed publish is shown until the user dismisses the error or publishes again', async () => {
  runs = [run('r1', { status: 'failed', failure_stage: 'building', error: 'No such module' })];
  const { deployments, flow, send } = await show();
  await screen.findByText('No such module');
  fireEvent.click(screen.getByRole('button', { name: 'Dismiss' }));
  expect(screen.queryByText('No such module')).toBeNull();

  // Dismissing hides the banner only. The steps of the failed run must still be available from the
  // history.
  fireEvent.click(screen.getByRole('button', { name: 'Failed publish progress' }));
  // The step's name is followed by its state in visually hidden text, so the text content reads
  // “Building (If Needed), failed”.
  expect(screen.getByRole('list', { name: /^Publish stages for r1/ }).textContent).toContain(
    'Building (If Needed), failed',
  );
  // The new failure comes first in the list, so its error appears although the user dismissed the
  // one of r1.
  runs = [run('r2', { status: 'failed', error: 'No such file' }), ...runs];
  await deployments.refresh();
  await screen.findByText('No such file');
  // If the user selects an earlier version, the panel must show why that version has failed.
  const [earlier] = screen.getAllByRole('button', { name: /^r1-/ });
  fireEvent.click(earlier as HTMLElement);
  await screen.findByText('No such module');
  fireEvent.click(screen.getByRole('button', { name: /^r2-/ }));
  await screen.findByText('No such file');

  // This request never settles, so the publish stays queued until the list shows its run.
  send.mockReturnValueOnce(new Promise(() => {}));
  // Tells the flow which project and folder to publish. It must come before `publish`.
  flow.enter('p1', {
    projectId: 'p1',
    projectName: 'Shop',
    projectPath: '/shop',
    cloudConversationId: null,
    baseBranch: null,
    mergesInto: null,
  });
  void flow.publish();
  // r2 is still the latest run in the list, but its error must not look like the result of the
  // publish that has just started.
  await waitFor(() => expect(screen.queryByText('No such file')).toBeNull());

  // A placeholder row stands for the queued version until the service lists it.
  expect(screen.getByText('New version')).toBeTruthy();
  // The request above is still open, so it is the arrival of r3 in the list alone that ends the
  // waiting and removes the placeholder.
  runs = [run('r3', { status: 'live', deployed: true }), ...runs];
  await deployments.refresh();
  await screen.findByText('Success');
  expect(screen.queryByText('New version')).toBeNull();
});

it('the panel for publishing shows the steps of a project’s first deployment', async () => {
  const { deployments } = await show();
  // The panel was first rendered with an empty list. The steps must open for r1 without a click.
  runs = [run('r1', { status: 'building' })];
  await deployments.refresh();
  await screen.findByRole('list', { name: /^Publish stages for r1/ });
});

it('“Fix with Agent” repairs the folder that couldn’t be published, even if a chat with another folder is open', async () => {
  const { deployments, flow, send, repair } = await show();
  const place = {
    projectId: 'p1',
    projectName: 'Shop',
    projectPath: '/shop-worktrees/a',
    cloudConversationId: null,
    baseBranch: null,
    mergesInto: 'main',
  };
  flow.enter('p1', place);
  // Here the request itself is refused, so there is no run to repair. That is why `repair` gets
  // null as its first argument below.
  send.mockRejectedValueOnce(new Error('It conflicts with main.'));
  await flow.publish();
  await userEvent.click(await screen.findByRole('button', { name: 'Fix with Agent' }));
  expect(repair).toHaveBeenCalledWith(null, 'It conflicts with main.', '/shop-worktrees/a');
  // From here on, folder b is open. The expectations below check that the repair doesn't simply
  // use the open folder.
  flow.enter('p1', { ...place, projectPath: '/shop-worktrees/b' });

  const failed = { status: 'failed', error: 'No such module' };
  runs = [run('r1', failed)];
  await deployments.refresh();
  await userEvent.click(await screen.findByRole('button', { name: 'Fix with Agent' }));
  const ownRun = expect.objectContaining({ id: 'r1' });
  // r1 is the first run to appear after the publish from folder a, so it is linked to that folder
  // although b is open now.
  expect(repair).toHaveBeenLastCalledWith(ownRun, 'No such module', '/shop-worktrees/a');
  runs = [run('r2', failed), ...runs];
  await deployments.refresh();
  await userEvent.click(await screen.findByRole('button', { name: 'Fix with Agent' }));
  const otherRun = expect.objectContaining({ id: 'r2' });
  // No publish in this test belongs to r2, so its folder is unknown: null, and neither a nor b.
  expect(repair).toHaveBeenLastCalledWith(otherRun, 'No such module', null);
});

it('an unsaved environment value is kept when the panel switches to another tab', async () => {
  runs = [run('r1', { status: 'live', deployed: true })];
  const variables = [{ name: 'KEY', source: 'user' }];
  // Only the request for the environment gets its own answer. For other paths, null leads to the
  // list of runs.
  const { turnTo } = await show((path) =>
    path.startsWith('/deployments/environment')
      ? { project_id: 'p1', verified_version: 1, modules: [{ service: 'app', variables }] }
      : null,
  );
  await userEvent.click(screen.getByRole('tab', { name: 'Environment' }));
  await userEvent.click(await screen.findByRole('button', { name: 'Replace KEY' }));
  const field = () => screen.getByLabelText<HTMLInputElement>('New value for KEY');
  await userEvent.type(field(), 'half');
  // The environment tab is now hidden but still mounted. The query by label finds hidden fields
  // too, so it can read the typed text.
  turnTo('overview');
  expect(field().value).toBe('half');
});

it('the values for a waiting deployment are kept while another project is open, until the deployment ends', async () => {
  // Test DOMs such as jsdom don't implement this method, so calling it would throw.
  Element.prototype.scrollIntoView = () => {};
  // Both fields are needed: the panel shows the form only for a run with an input state and at
  // least one name.
  const waiting = { status: 'building', input_state: 'required', input_names: ['KEY'] };
  runs = [run('r1', waiting)];
  const { deployments } = await show();
  const findField = () => screen.findByLabelText<HTMLInputElement>('Value for KEY');
  await userEvent.type(await findField(), 's3cret');
  // Switches the store to another project and back while the panel stays rendered for p1. The form
  // disappears in between, so its own state is lost and the value can only come back from
  // `typedValues`. `act` applies the resulting renders before the next check.
  const visitOtherProject = async () => {
    act(() => deployments.enter('p2'));
    expect(screen.queryByLabelText('Value for KEY')).toBeNull();
    act(() => deployments.enter('p1'));
  };
  await visitOtherProject();
  expect((await findField()).value).toBe('s3cret');

  runs = [run('r1', { status: 'cancelled' })];
  await act(() => deployments.refresh());
  // Once the run has ended, nobody can submit the values any more, so they must not stay in
  // memory.
  expect(deployments.typedValues.size).toBe(0);
});

it('“Unpublish” asks for confirmation, and shows an error if the app can’t be taken offline', async () => {
  const live = { status: 'live', deployed: true, live_url: 'http://shop.localhost:1' };
  const saved_files = { folder: '/saved-files/r1', data_folder: '/app-data/p1' };
  // A live run with a `stage_detail` is online but partly broken, which the panel reports as a
  // warning.
  runs = [run('r1', { ...live, stage_detail: 'The first page lacks /a.css.' })];
  let isRefused = true;
  // Refuses to unpublish until `isRefused` is false. After that, it also replaces `runs`, so the
  // list agrees with the answer. The status stays `live`; `deployed: false` is what marks the app
  // as offline.
  const { lines } = await show((path) => {
    if (!path.endsWith('/undeploy')) return null;
    if (isRefused) return createServiceResponse({ detail: 'The disk is full.' }, 507);
    const updated_at = '2026-05-01T11:00:00Z';
    runs = [run('r1', { ...live, deployed: false, saved_files, updated_at })];
    return runs[0];
  });
  await screen.findByText('The first page lacks /a.css.');
  fireEvent.click(await screen.findByRole('button', { name: 'Open preview' }));
  expect(openSite).toHaveBeenCalledWith('http://shop.localhost:1');

  // Goes through the dialog each time, because the refused attempt has closed it.
  const unpublish = async () => {
    await userEvent.click(screen.getByRole('button', { name: 'Delete published app' }));
    expect(screen.getByRole('dialog', { name: 'Unpublish Shop?' })).toBeTruthy();
    await userEvent.click(screen.getByRole('button', { name: 'Unpublish' }));
  };
  await unpublish();
  await screen.findByText('The disk is full.');
  isRefused = false;
  await unpublish();
  await screen.findByText('Unpublished');
  const saved = await screen.findByRole('region', { name: 'Saved files' });
  // The order matters in this pattern: first the folder with the saved files, then `DATA_DIR` with
  // the data folder.
  expect(saved.textContent).toMatch(/\/saved-files\/r1.*DATA_DIR.*\/app-data\/p1/);
  expect(screen.queryByRole('region', { name: 'Published URL' })).toBeNull();
  // Two confirmations make two requests, one refused and one accepted. Opening the dialog must not
  // send anything.
  expect(lines().filter((line) => line.startsWith('POST'))).toHaveLength(2);
});

it('the dialog for canceling a deployment closes if the deployment goes live in the meantime', async () => {
  // Provides `CSS.escape`, which test DOMs such as jsdom lack.
  vi.stubGlobal('CSS', { escape: (text: string) => text });
  const building = run('r1', { status: 'building' });
  const live = run('r1', {
    status: 'live',
    deployed: true,
    live_url: 'http://shop.localhost:1',
    updated_at: '2026-05-01T11:00:00Z',
  });
  runs = [building];
  // Turns false with the cancel request. List requests then fail, so the panel can't learn yet
  // that the run is live, and the refusal stays visible long enough to be checked.
  let isListed = true;
  const { deployments, lines } = await show((path) => {
    if (!isListed && path.startsWith('/deployments?')) return createServiceResponse({}, 503);
    if (!path.endsWith('/cancel')) return null;
    isListed = false;
    return createServiceResponse({ detail: 'This publish has already ended.' }, 409);
  });
  const ask = async () => {
    await userEvent.click(screen.getByRole('button', { name: /^More actions for r1/ }));
    await userEvent.click(screen.getByRole('menuitem', { name: 'Cancel publish' }));
    await screen.findByRole('dialog', { name: 'Cancel this publish?' });
  };
  // First case: the run goes live while the question is open. The dialog must close by itself
  // without sending a cancel request.
  await ask();
  runs = [live];
  await deployments.refresh();
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(lines().filter((line) => line.startsWith('POST'))).toEqual([]);

  // Second case: r1 is active again, so the question can be asked once more. This time the user
  // confirms, and the service refuses with status 409.
  runs = [run('r1', { status: 'building', updated_at: '2026-05-01T12:00:00Z' })];
  await deployments.refresh();
  await ask();
  await userEvent.click(screen.getByRole('button', { name: 'Cancel publish' }));
  await screen.findByText('This publish has already ended.');
  isListed = true;
  runs = [live];
  await deployments.refresh();
  // As soon as the list shows the run as live, the refusal turns into an info message, because the
  // publish has in fact succeeded.
  await screen.findByText('The new version is already live');
  expect(screen.queryByText('Publish failed')).toBeNull();
});

it('members of a project see what is published, but no buttons that only its owner can use', async () => {
  vi.stubGlobal('CSS', { escape: (text: string) => text });
  const live = { status: 'live', deployed: true, live_url: 'http://shop.localhost:1' };
  // The latest run has failed while an older one is still live, so a member must see the error and
  // the address together.
  runs = [run('r2', { status: 'failed', error: 'No such file' }), run('r1', live)];
  const variables = [{ name: 'KEY', source: 'user' }];
  await show(
    (path) =>
      path.startsWith('/deployments/environment')
        ? { project_id: 'p1', verified_version: 1, modules: [{ service: 'app', variables }] }
        : null,
    false,
  );
  await screen.findByText('http://shop.localhost:1');
  await screen.findByText('No such file');
  await userEvent.click(screen.getByRole('button', { name: /^More actions for r1/ }));
  // The menu of a live run offers its owner more than this. Without the right to end a run, only
  // opening the preview is left.
  expect(screen.getAllByRole('menuitem').map(({ textContent }) => textContent)).toEqual([
    'Open Preview',
  ]);
  await userEvent.keyboard('{Escape}');
  await userEvent.click(screen.getByRole('tab', { name: 'Environment' }));
  await screen.findByText('KEY');
  expect(
    screen.queryByRole('button', { name: /publish new|delete|replace|add variable|fix/i }),
  ).toBeNull();
});
