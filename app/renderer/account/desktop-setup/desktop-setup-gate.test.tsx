/*
 * Tests how the setup progress is calculated and when the gate lets the user into the application.
 * A stubbed cloud service and main process supply the account's content and the setup status, and
 * `tell` sends later statuses. The gate tests render a small application that prints the phase it
 * gets from the context, so one text shows both whether the gate is open and which status it
 * passes on.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  type DesktopSetupPhase,
  type DesktopSetupStatus,
  desktopSetupChannels,
} from '../../../shared/channels/desktop-setup';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { DesktopSetupGate, useDesktopSetupStatus } from './desktop-setup-gate';
import { desktopSetupPercent } from './desktop-setup-percent';

const download = (received: number, total: number) => ({
  phase: 'Downloading' as const,
  received,
  total,
});

// The downloads are added before dividing: 100 + 50 of 400 bytes is 37.5 percent, rounded down to
// 37. Received bytes are capped at the announced size, so 500 of 400 counts as 400, and 400 of 800
// gives 50.
it.each<[string, DesktopSetupPhase, DesktopSetupStatus['providers'], number | null]>([
  [
    'both downloads together',
    'downloading',
    { claude: download(100, 100), codex: download(50, 300) },
    37,
  ],
  [
    'a download that is larger than announced',
    'downloading',
    { claude: download(500, 400), codex: download(0, 400) },
    50,
  ],
  ['a single download', 'downloading', { claude: download(1, 2) }, null],
  [
    'a download of unknown size',
    'downloading',
    { claude: download(1, 2), codex: download(0, 0) },
    null,
  ],
  ['an interrupted download', 'retrying', { claude: download(1, 2), codex: download(1, 2) }, null],
  ['a finished setup', 'ready', {}, 100],
])('calculates the progress of %s', (_, phase, providers, percent) => {
  expect(desktopSetupPercent({ phase, providers })).toBe(percent);
});

let service: ReturnType<typeof stubCloudService>;
/**
 * Read at each request, so a test can change the account's content after rendering.
 */
let answers: { projects: unknown; total: number };

beforeEach(() => {
  answers = { projects: [], total: 0 };
  service = stubCloudService(({ path }) =>
    path.startsWith('/projects') ? answers.projects : { conversations: [], total: answers.total },
  );
  service.bridge.answer(desktopSetupChannels.getStatus, () => status('downloading'));
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const status = (phase: DesktopSetupPhase): DesktopSetupStatus => ({ phase, providers: {} });
const tell = (phase: DesktopSetupPhase) =>
  act(async () => service.bridge.emit(desktopSetupChannels.onStatus, status(phase)));

function Application() {
  return <p>Application, {useDesktopSetupStatus()?.phase}</p>;
}
/**
 * The asynchronous `act` lets the effects and the stubbed answers settle before the test
 * continues.
 */
const open = () =>
  act(async () => {
    render(
      <DesktopSetupGate>
        <Application />
      </DesktopSetupGate>,
    );
  });
/**
 * Null means that the gate still hides the application.
 */
const shown = () => screen.queryByText(/^Application/)?.textContent ?? null;

it('the application stays hidden until the setup of this computer has finished', async () => {
  await open();
  // Without any provider the percentage is unknown, so the bar has no value.
  expect(screen.getByRole('progressbar').hasAttribute('aria-valuenow')).toBe(false);
  // The account was already found to be empty, and the gate doesn't check again. Only the phase
  // `ready` opens it now.
  answers.projects = [{ id: 'made elsewhere' }];
  await tell('starting');
  expect(shown()).toBeNull();
  await tell('ready');
  expect(shown()).toBe('Application, ready');
  // Once open, the gate stays open, even if the setup fails later.
  await tell('error');
  expect(shown()).toBe('Application, error');
});

// A failed check counts as possible content, so that an existing user isn't locked out by an error
// of the service.
it.each([
  ['has a project', [{ id: 'p' }], 0],
  ['has a chat', [], 1],
  ['could not be checked', createServiceResponse({}, 500), 0],
])('opens the application immediately for an account that %s', async (_, projects, total) => {
  answers = { projects, total };
  await open();
  expect(shown()).toBe('Application, downloading');
});

it('the setup page ignores the response to a setup status request if a newer setup status has already arrived', async () => {
  // Replaced by the promise's `resolve` when the status is requested, which lets the test hold
  // back the answer.
  let answer = (_status: DesktopSetupStatus) => {};
  service.bridge.answer(
    desktopSetupChannels.getStatus,
    () =>
      new Promise<DesktopSetupStatus>((resolve) => {
        answer = resolve;
      }),
  );
  await open();
  await tell('ready');
  // Arrives after `ready` and would show `error` if the gate accepted it.
  await act(async () => answer(status('error')));
  expect(shown()).toBe('Application, ready');
});
