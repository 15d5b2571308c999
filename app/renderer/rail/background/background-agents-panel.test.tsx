/*
 * Renders the agents panel against a stubbed main process and checks both what the user sees and
 * which calls are made. Background tasks reach the panel through a real `BackgroundTasksOwner`,
 * which gets its list from the stub, while `show` hands the subagent runs directly to the
 * provider. The tests cover the two sections, a failed stop with a retry, the name of the
 * provider, the subscription to a task's output, and a chat that runs on another computer.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { backendChannels } from '../../../shared/channels/backend';
import type { DelegationRun } from '../../services/cloud/actors/actor-requests';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { ProviderAvailability } from '../../services/cloud/credentials/model-selection';
import { stubMainProcessBridge } from '../../services/session/session-fixture';
import { BackgroundAgentsPanel } from './background-agents-panel';
import { createTaskSummary } from './background-task-fixture';
import { BackgroundTasksOwner } from './background-tasks-owner';
import { BackgroundWorkProvider } from './background-work';

let bridge: ReturnType<typeof stubMainProcessBridge>;
let tasks: BackgroundTasksOwner;

/**
 * For tests that don't depend on the model's label. The cast is needed because only the catalog is
 * filled in.
 */
const NO_MODELS = { model_catalog: [] } as unknown as ProviderAvailability;
/**
 * The base that tests copy and override. Its role appears as "Explorer", without the "read-only"
 * prefix and with a capital letter.
 */
const run: DelegationRun = {
  id: 'run',
  status: 'running',
  parent_conversation_id: 'chat',
  child_conversation_id: 'child',
  title: 'Find drafts',
  role: 'read-only explorer',
  provider: 'anthropic',
  model_id: 'opus',
  task_preview: 'Search for drafts',
  summary: null,
  error: null,
  created_at: '2026-01-01T10:00:00Z',
  updated_at: '2026-01-01T10:00:00Z',
};

beforeEach(() => {
  bridge = stubMainProcessBridge();
  // One task for each section of the panel: the first counts as running, and the failed one
  // belongs under "Completed".
  const listed = [
    createTaskSummary('server', { description: 'Start the app' }),
    createTaskSummary('tests', { command: 'npm test', status: 'failed' }),
  ];
  // Registered before the owner is created and enters the chat, so that a request for the list
  // finds an answer.
  bridge.answer(backendChannels.listBackgroundTasks, () => ({
    success: true as const,
    tasks: listed,
  }));
  tasks = new BackgroundTasksOwner();
  tasks.follow();
  tasks.enter('chat', '/project');
});
afterEach(() => {
  // Unmounting comes first, so that cleanup code in the components still finds the stubbed globals
  // and mocks.
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Each call creates its own `QueryClient`, which keeps cached results from leaking into the next
 * test. `activeCount` counts all runs passed in, whatever their status.
 */
const show = (runs: DelegationRun[], modelCatalog = NO_MODELS, isElsewhere = false) =>
  render(
    <QueryClientProvider client={new QueryClient()}>
      <BackgroundWorkProvider
        value={{
          tasks,
          delegated: { runs, activeCount: runs.length, isLoading: false },
          modelCatalog,
          conversationId: 'chat',
          isElsewhere,
        }}
      >
        <BackgroundAgentsPanel isPanelActive />
      </BackgroundWorkProvider>
    </QueryClientProvider>,
  );

it('the panel for agents lists running and finished work separately, and offers a retry if a subagent can’t be stopped', async () => {
  // Only the first attempt fails. Later ones succeed, so the retry can clear the error.
  const stop = vi
    .spyOn(cloudApi, 'cancelDelegation')
    .mockRejectedValueOnce(new Error('The service is busy.'))
    .mockResolvedValue({ ...run, status: 'canceled' });
  // The second run has no child conversation, so there is nothing to open. Its row is therefore
  // expected to be disabled and to have no stop button.
  show([run, { ...run, id: 'waiting', title: 'Review', child_conversation_id: null }]);
  const working = await screen.findByRole('region', { name: 'In progress' });
  const names = within(working)
    .getAllByRole('button', { name: /Open details/ })
    .map((button) => button.getAttribute('aria-label'));
  // Background tasks come before subagents, and the accessible name contains the status as well as
  // the title.
  expect(names).toEqual([
    'Start the app, Running. Open details',
    'Find drafts, Running. Open details',
    'Review, Running. Open details',
  ]);
  expect(screen.getByRole('region', { name: 'Completed' }).textContent).toContain('npm test');
  // Both runs have the same role, hence two matches.
  expect(within(working).getAllByText('Explorer')).toHaveLength(2);
  const waiting = screen.getByRole('button', { name: 'Review, Running. Open details' });
  expect((waiting as HTMLButtonElement).disabled).toBe(true);
  expect(screen.queryByRole('button', { name: 'Stop Review' })).toBeNull();

  fireEvent.click(screen.getByRole('button', { name: 'Stop Find drafts' }));
  expect((await screen.findByRole('alert')).textContent).toContain('The service is busy.');
  fireEvent.click(screen.getByRole('button', { name: 'Retry' }));
  // The call may follow the click with a delay, so the test waits for it before checking the
  // arguments and the alert.
  await vi.waitFor(() => expect(stop).toHaveBeenCalledTimes(2));
  expect(stop).toHaveBeenLastCalledWith('chat', 'run');
  expect(screen.queryByRole('alert')).toBeNull();
});

it('the panel for agents shows “Built in” as the provider of the model that comes with the application', async () => {
  // The run and the catalog entry share these two values, which link the run to the label
  // "Rehearsal". The tooltip must say "Built in" although the provider field names another one.
  const model = { provider: 'openrouter', model_id: 'rehearsal' };
  const rehearsal = { ...model, model_selection: model, label: 'Rehearsal', is_ai: false };
  show([{ ...run, ...model }], { model_catalog: [rehearsal] } as unknown as ProviderAvailability);
  expect((await screen.findByText('Rehearsal')).title).toBe('Built in - Rehearsal');
});

it('the panel for agents receives a background task’s output only while the task’s page is open', async () => {
  show([]);
  fireEvent.click(await screen.findByRole('button', { name: /^Start the app/ }));
  const page = screen.getByRole('region', { name: 'Start the app' });
  expect(page.textContent).toContain('npm run dev');
  expect(page.textContent).toContain('Waiting for output…');
  fireEvent.click(screen.getByRole('button', { name: 'Back to background agents' }));
  // The text also matches the channel for unsubscribing. The exact list therefore proves that
  // opening the page subscribes once, that going back unsubscribes once, and that the tasks that
  // weren't opened cause no calls.
  const calls = bridge.sent.filter(({ channel }) => channel.includes('subscribe-task-output'));
  expect(calls).toEqual([
    { channel: backendChannels.subscribeTaskOutput.name, args: ['server', 'chat'] },
    { channel: backendChannels.unsubscribeTaskOutput.name, args: ['server', 'chat'] },
  ]);
});

it('if a chat runs on another computer, the agents panel says that background commands appear only on that computer', async () => {
  // Enters the chat again, now with null in place of the project folder. The last argument of
  // `show` marks the chat as running elsewhere.
  tasks.enter('chat', null);
  show([], NO_MODELS, true);
  await screen.findByText(/Background commands only appear on the computer where this chat runs/);
});
