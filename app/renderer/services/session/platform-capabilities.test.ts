/*
 * One capabilities object, obtained while no bridge exists, is asked twice: at first its functions
 * return undefined, and after the bridge is stubbed they return the bridge's own members. This
 * fails if a lookup is done once and kept.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { applicationChannels } from '../../../shared/channels/application';
import { platformCapabilities } from './platform-capabilities';
import { stubMainProcessBridge } from './session-fixture';

afterEach(() => vi.unstubAllGlobals());

it('platformCapabilities finds the bridge to the main process even if the bridge was created later', async () => {
  const { publish, settings, credentials, permissions } = platformCapabilities();
  const ask = () => [
    settings.githubIntegration(),
    publish.githubPublishing(),
    credentials.codexOAuth(),
    credentials.openRouterOAuth(),
    permissions.snapshotSource(),
  ];
  expect(ask()).toEqual(Array(5).fill(undefined));
  expect(publish.prepareGithubPublish('p1', 'ada/notes')).toBeUndefined();
  expect(publish.openProductionUrl('https://notes.example')).toBeUndefined();

  // Uses the functions destructured above, without calling `platformCapabilities` again.
  const { answer, sent, bridge } = stubMainProcessBridge();
  answer(applicationChannels.openExternal, () => ({ success: true as const }));
  expect(ask()).toEqual([
    bridge.githubIntegration,
    bridge.githubIntegration,
    bridge.credentials.codexOAuth,
    bridge.credentials.openRouterOAuth,
    bridge,
  ]);
  await publish.openProductionUrl('https://notes.example');
  // Only the arguments sent are compared below, so a rejected call is ignored here.
  await publish.prepareGithubPublish('p1', 'ada/notes')?.catch(() => {});
  expect(sent.map(({ args }) => args)).toEqual([
    ['https://notes.example'],
    [{ projectId: 'p1', repositoryFullName: 'ada/notes' }],
  ]);
});
