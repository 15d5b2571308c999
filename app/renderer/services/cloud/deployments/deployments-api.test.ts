/*
 * Stubs the cloud service and checks how `capabilities` derives the GitHub App requirement: a
 * response without the field still counts as requiring the app, whereas a failed request doesn't,
 * because the method then returns its defaults.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { createServiceResponse, stubCloudService } from '../service-fixture';
import { deploymentsApi } from './deployments-api';

afterEach(() => vi.unstubAllGlobals());

it.each([
  ['requires it', true, () => ({ github_app_required: true })],
  ['doesn’t mention it', true, () => ({})],
  ['doesn’t require it', false, () => ({ github_app_required: false })],
  ['returns an error', false, () => createServiceResponse({}, 500)],
])(
  'if the deployment service %s, the GitHub App counts as required: %s',
  async (_, isRequired, answer) => {
    stubCloudService(answer);
    expect((await deploymentsApi.capabilities()).isGitHubAppRequired).toBe(isRequired);
  },
);
