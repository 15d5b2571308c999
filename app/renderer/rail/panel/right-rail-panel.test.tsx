/*
 * Checks what the side panel keeps of a tool while another one is shown. Each test calls
 * `showPanel`, which renders the panel with a real store and `PanelTabs` on top of a stubbed cloud
 * service, and then switches tools with the returned `open`. The board serves as the other tool
 * and, unlike the tools under test, is unmounted when it is left. What `showPanel` starts is
 * stopped through the shared `leave` after the test.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ReactNode, useEffect } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { backendChannels } from '../../../shared/channels/backend';
import { isModalOpen } from '../../kit';
import { OPEN_SURFACE } from '../../kit/open-surface';
import type { ProviderAvailability } from '../../services/cloud/credentials/model-selection';
import { stubCloudService } from '../../services/cloud/service-fixture';
import { createTaskSummary } from '../background/background-task-fixture';
import { BackgroundTasksOwner } from '../background/background-tasks-owner';
import { BackgroundWorkProvider } from '../background/background-work';
import { BrowserWorkspaceController } from '../browser/browser-workspace-controller';
import { PanelTabs } from '../panel-tabs';
import { PanelTabsProvider } from '../panel-tabs-context';
import { PublishingProvider } from '../publishing/publishing-context';
import { createPublishingState } from '../publishing/publishing-fixture';
import { type RightRailTabDefinition, rightRailTabRegistry } from '../right-rail-tabs';
import { SidePanelStore } from '../state/rail-owner';
import { RightRailPanel } from './right-rail-panel';
import type { ToolInputs } from './tool-frame';

/**
 * Shared by all tests in the file, and `afterEach` doesn't reset it. The first test expects
 * exactly one call, so a test that opens the board must not run before it without clearing the
 * mock.
 */
const leaveBoard = vi.fn();

/**
 * The effect returns `leaveBoard` as its cleanup and has no dependencies, so React calls the mock
 * when the board is unmounted.
 */
function Board(): ReactNode {
  useEffect(() => leaveBoard, []);
  return <input aria-label="New task" />;
}

/**
 * Replaces only the body of the board. The other tools keep their real definitions, since their
 * behavior is what the tests check.
 */
const tools = rightRailTabRegistry.map(
  (tool): RightRailTabDefinition => (tool.id === 'board' ? { ...tool, Body: Board } : tool),
);

const RUN = {
  id: 'r1',
  project_id: 'p1',
  commit_sha: '0123456789abcdef',
  created_at: '2026-05-01T10:00:00Z',
  updated_at: '2026-05-01T10:00:00Z',
};

/**
 * Does nothing until `showPanel` sets it, so `afterEach` can call it in any case.
 */
let leave = () => {};
afterEach(() => {
  // Unmounts the panel first, so no component is still using the owners when `leave` stops them.
  cleanup();
  leave();
  vi.unstubAllGlobals();
});

/** Shows the side panel of a project with the given deployments and a running background task. */
function showPanel(runs: object[]) {
  vi.stubGlobal('CSS', { escape: (text: string) => text });
  Element.prototype.scrollTo = () => {};
  Element.prototype.scrollIntoView = () => {};
  // Answers by path: requests for the environment get one module without variables, and all others
  // get the given runs.
  const service = stubCloudService(({ path }) =>
    path.startsWith('/deployments/environment')
      ? { project_id: 'p1', verified_version: 1, modules: [{ service: 'app', variables: [] }] }
      : { runs },
  );
  service.bridge.answer(backendChannels.listBackgroundTasks, () => ({
    success: true as const,
    tasks: [createTaskSummary('server', { description: 'Start the app' })],
  }));
  const tasks = new BackgroundTasksOwner();
  const stopFollowing = tasks.follow();
  // The conversation is the same `chat` that `work` passes to the panel below.
  tasks.enter('chat', '/project');
  const { publishing } = createPublishingState({
    focus: { projectId: 'p1', tab: 'overview', count: 1 },
  });
  publishing.deployments.enter('p1');
  leave = () => {
    stopFollowing();
    publishing.deployments.enter(null);
  };
  const panelTabs = new PanelTabs(
    new SidePanelStore(null),
    new BrowserWorkspaceController(undefined),
  );
  const work = {
    tasks,
    delegated: { runs: [], activeCount: 0, isLoading: false },
    modelCatalog: { model_catalog: [] } as unknown as ProviderAvailability,
    conversationId: 'chat',
    isElsewhere: false,
  };
  // The cast allows the tests to set just three fields; the others are undefined.
  const inputs = { projectId: 'p1', projectName: 'Shop', isPanelActive: true } as ToolInputs;
  render(
    <QueryClientProvider client={new QueryClient()}>
      <PanelTabsProvider value={panelTabs}>
        <BackgroundWorkProvider value={work}>
          <PublishingProvider value={publishing}>
            <RightRailPanel panelTabs={panelTabs} tabs={tools} isLoading={false} inputs={inputs} />
          </PublishingProvider>
        </BackgroundWorkProvider>
      </PanelTabsProvider>
    </QueryClientProvider>,
  );
  // The async `act` lets React apply the change and its effects before the test goes on.
  const open = (id: 'board' | 'deployments' | 'background-agents') =>
    act(async () => panelTabs.rail.openTab(id));
  return { ...service, open };
}

it('the side panel keeps the values that the user has entered for a deployment while another tool is shown', async () => {
  const { open } = showPanel([
    { ...RUN, status: 'building', input_state: 'required', input_names: ['MAIL_KEY', 'PAY_KEY'] },
  ]);
  await open('deployments');
  const field = await screen.findByLabelText<HTMLInputElement>('Value for MAIL_KEY');
  fireEvent.change(field, { target: { value: 's3cret' } });

  await open('board');
  // The field is still in the document, but one of its ancestors is hidden by an inline style.
  expect(field.closest('[style*="display: none"]')).not.toBeNull();
  await open('deployments');
  // Compares the element itself, not just its value, so a form that was mounted again with the
  // same text would fail.
  expect(screen.getByLabelText('Value for MAIL_KEY')).toBe(field);
  expect(field.value).toBe('s3cret');
  expect(field.closest('[style*="display: none"]')).toBeNull();
  // The board was shown once and left once. Its input is gone, which shows that it was unmounted
  // instead of hidden.
  expect(leaveBoard).toHaveBeenCalledTimes(1);
  expect(screen.queryByLabelText('New task')).toBeNull();
});

it('the side panel keeps the open page of a background task, and receives its output only while the page is shown', async () => {
  const { bridge, open } = showPanel([]);
  // Reduces the sent messages to the subscription changes, in order. The optional `un` keeps the
  // two kinds apart, and a channel that doesn't match adds nothing.
  const readSubscriptions = () =>
    bridge.sent.flatMap(({ channel }) => channel.match(/(un)?subscribe-task-output/)?.[0] ?? []);
  await open('background-agents');
  fireEvent.click(await screen.findByRole('button', { name: /^Start the app/ }));
  expect(readSubscriptions()).toEqual(['subscribe-task-output']);

  await open('board');
  expect(readSubscriptions()).toEqual(['subscribe-task-output', 'unsubscribe-task-output']);
  await open('background-agents');
  // Throws if the page of the task isn't there. Nothing was clicked since the return, so the panel
  // must have kept it open.
  screen.getByRole('region', { name: 'Start the app' });
  // The third entry follows from the return to the task, after one subscription and one end of it.
  expect(readSubscriptions()).toHaveLength(3);
});

it('the side panel hides a tool together with its dialog, and later shows both as they were', async () => {
  const { open } = showPanel([{ ...RUN, status: 'live', deployed: true }]);
  await open('deployments');
  await userEvent.click(await screen.findByRole('tab', { name: 'Environment' }));
  fireEvent.click(await screen.findByRole('button', { name: 'Add Variable' }));
  const name = await screen.findByLabelText<HTMLInputElement>('Variable name');
  fireEvent.change(name, { target: { value: 'PAY_KEY' } });
  expect(isModalOpen()).toBe(true);
  expect(document.querySelector(OPEN_SURFACE)).not.toBeNull();

  await open('board');
  // A hidden dialog must not count as open. `ChatPageLayout`, for example, ignores Escape as long
  // as an element matches `OPEN_SURFACE`.
  expect(isModalOpen()).toBe(false);
  expect(document.querySelector(OPEN_SURFACE)).toBeNull();
  await open('deployments');
  expect(isModalOpen()).toBe(true);
  expect(name.value).toBe('PAY_KEY');
  // `hidden: true` also finds elements outside the accessibility tree, where an open modal dialog
  // can put the content behind it.
  const tab = screen.getByRole('tab', { name: 'Environment', hidden: true });
  expect(tab.getAttribute('aria-selected')).toBe('true');
});
