/*
 * Checks where a chat counts as running, who may stop its turns, which folder and project surface
 * it gets, and how rosters, attachments and cached projects are handled. Before each test, a
 * stubbed bridge supplies the identity of this computer, and the default chat is hosted under that
 * same identity. A case therefore only states the fields that differ from a chat that runs here
 * for its owner, `ada`.
 */
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { PROJECT_SOURCE_IPC } from '../../../features/project-source/contract';
import { isLocallyHostedConversation } from '../../handoff/locally-hosted-conversation';
import { runtimeHandoffClient } from '../../handoff/runtime-handoff-client';
import type { Conversation } from '../cloud/conversations/conversation';
import { normalizeProject } from '../cloud/projects/project';
import { createServiceResponse, stubCloudService } from '../cloud/service-fixture';
import { loadDeviceIdentity } from '../session/device-identity';
import { loadAccessRoster } from './access-roster';
import { verifyAttachmentIntegrity } from './attachment-integrity';
import {
  canCancelThroughLocalRuntime,
  conversationPlacement,
  conversationWorkspacePath,
  remoteHostConversationId,
} from './conversation-placement';
import { projectQueryKey, seedProjectQuery, writeProjectQuery } from './project-query';
import { resolveProjectSurface } from './project-surface';

/**
 * Both IDs must equal those set in `beforeEach`. Otherwise the default chat would count as running
 * elsewhere.
 */
const HERE = {
  location: 'local',
  status: 'connected',
  device_id: 'this-device',
  runtime_id: 'this-run',
} as const;

/**
 * `facts` replaces whole top-level fields. A case that changes one field of `host_runtime` must
 * spread `HERE` to keep the others.
 */
const conversation = (facts: Partial<Conversation> = {}): Conversation => ({
  id: 'c',
  title: null,
  project_id: null,
  status: 'active',
  user_id: 'ada',
  access_role: 'host',
  host_runtime: HERE,
  runtime_access: { placement: 'device', can_submit: true },
  ...facts,
});

/**
 * Loads the identity again through a new stub, replacing the one loaded before. With null, the
 * device ID is unknown to the code under test.
 */
async function setDeviceIdentity(
  identity: { device_id: string; origin_runtime_id: string } | null,
) {
  const { bridge } = stubCloudService(() => ({}));
  bridge.answer(
    PROJECT_SOURCE_IPC.deviceIdentity,
    () =>
      identity && {
        ...identity,
        suggested_name: 'Desk',
        platform: 'linux',
        runtime_generation: null,
      },
  );
  await loadDeviceIdentity(false);
}

beforeEach(() => setDeviceIdentity({ device_id: 'this-device', origin_runtime_id: 'this-run' }));
afterEach(() => vi.unstubAllGlobals());

describe('conversationPlacement and isLocallyHostedConversation', () => {
  const LOCAL = { kind: 'local' };
  const REMOTE = { kind: 'remote', canSubmit: true };

  // The two results can differ. After a restart, the runtime `old` isn't `this-run`, but the
  // device matches and the status is `offline`, so the placement is local although the chat isn't
  // locally hosted. With the runtime `other` and the status still `connected`, the placement is
  // remote. The cloud case omits `can_submit`, which gives `canSubmit: false`.
  it.each<[string, Partial<Conversation>, object, isLocallyHosted: boolean]>([
    ['recognize a chat on this computer', {}, LOCAL, true],
    [
      'recognize a chat on this computer after a restart',
      { host_runtime: { ...HERE, runtime_id: 'old', status: 'offline' } },
      LOCAL,
      false,
    ],
    [
      'treat another agent runtime on this computer as remote',
      { host_runtime: { ...HERE, runtime_id: 'other' } },
      REMOTE,
      false,
    ],
    [
      'treat another computer as remote',
      { host_runtime: { ...HERE, device_id: 'other' } },
      REMOTE,
      false,
    ],
    ['treat a collaborator’s chat as remote', { access_role: 'collaborator' }, REMOTE, false],
    [
      'recognize a collaborator without an access role by the owner’s ID',
      { access_role: undefined, is_shared: true, user_id: 'bob' },
      REMOTE,
      false,
    ],
    [
      'treat a chat in the cloud as remote',
      { runtime_access: { placement: 'cloud' } },
      { kind: 'remote', canSubmit: false },
      false,
    ],
    [
      'report a transition while a chat moves',
      { runtime_access: { placement: 'transitioning' } },
      { kind: 'transition' },
      false,
    ],
    ['treat an archived chat as not hosted here', { status: 'archived' }, LOCAL, false],
  ])('%s', (_case, facts, placement, isLocallyHosted) => {
    const record = conversation(facts);
    expect(conversationPlacement(record, 'ada')).toEqual(placement);
    expect(isLocallyHostedConversation(record, 'c', 'ada')).toBe(isLocallyHosted);
  });

  it('treat a chat as remote while this computer’s own ID is unknown', async () => {
    await setDeviceIdentity(null);
    // The host's `this-device` differs from the unknown ID, so the chat counts as being elsewhere.
    // Without a host there is nothing to compare, and the result is null.
    expect(remoteHostConversationId(conversation())).toBe('c');
    expect(remoteHostConversationId(conversation({ host_runtime: null }))).toBeNull();
  });

  it('don’t treat a chat as hosted here while it is being moved to the cloud', () => {
    const status = { conversation_id: 'c', phase: 'provisioning' } as const;
    runtimeHandoffClient.reconcileAuthorityStatus(status);
    expect(isLocallyHostedConversation(conversation(), 'c', 'ada')).toBe(false);
    // The client is shared by the tests in this file, so going back to `idle` also ends the move
    // for the tests that follow.
    runtimeHandoffClient.reconcileAuthorityStatus({ ...status, phase: 'idle' });
    expect(isLocallyHostedConversation(conversation(), 'c', 'ada')).toBe(true);
  });
});

// An access role takes precedence over ownership: a `host` may stop a turn in a chat owned by
// `bob`, while a `collaborator` may not even as the owner. Without a role, the owner decides. In
// the last two rows the local session isn't `run`, which rules out stopping before the role is
// looked at.
it.each([
  ['host', 'bob', 'run', true],
  ['collaborator', 'ada', 'run', false],
  [null, 'ada', 'run', true],
  [null, 'bob', 'run', false],
  ['host', 'ada', 'other', false],
  ['host', 'ada', null, false],
])(
  'the user can stop a turn through the local agent runtime only if the user hosts the chat on this computer (role: %s, chat owner: %s, runtime: %s, allowed: %s)',
  (accessRole, owner, session, expected) => {
    const turn = { accessRole, conversationOwnerId: owner, localSessionId: session };
    const stops = canCancelThroughLocalRuntime({ ...turn, hostRuntimeId: 'run', accountId: 'ada' });
    expect(stops).toBe(expected);
  },
);

// The rows follow the order of precedence: the host's folder, then the Git metadata, then the
// project's path. The blank `resolved_project_path` is skipped, so `/tree` is chosen.
it.each([
  [{ host_runtime: { workspace_path: '/host' } }, '/host'],
  [{ metadata: { git: { resolved_project_path: ' ', worktree_path: '/tree' } } }, '/tree'],
  [{}, '/project'],
])(
  'conversationWorkspacePath returns the folder in which a chat with the fields %j works',
  (facts, path) => {
    expect(conversationWorkspacePath(conversation(facts), { path: '/project' })).toBe(path);
  },
);

describe('resolveProjectSurface', () => {
  // This is the surface of chat `c` before the reload, which the next test passes in as
  // `previousSurface`.
  const previous = resolveProjectSurface({
    conversationId: 'c',
    projectId: 'p',
    projectPath: '/project',
    scopeKey: 'p',
    status: 'project',
  });

  it('keeps the project in the side panel, but disables the project’s actions, while the open chat is being reloaded', () => {
    const loading = { scopeKey: 'p', status: 'loading', previousSurface: previous } as const;
    expect(resolveProjectSurface({ ...loading, conversationId: 'c' })).toMatchObject({
      projectPath: '/project',
      hasProjectSurface: true,
      canUseProjectSurfaceActions: false,
    });
    // The scope is still `p`, but the chat differs, so nothing is carried over. `toEqual` would
    // also fail if the old `projectPath` were still present.
    expect(resolveProjectSurface({ ...loading, conversationId: 'other' })).toEqual({
      conversationId: 'other',
      scopeKey: 'p',
      status: 'loading',
      hasProjectSurface: false,
      canUseProjectSurfaceActions: false,
    });
  });

  it('returns the status “projectless” if the chat’s project has no folder on any computer', () => {
    // `projectPath` is left out on purpose: the status passed in is `project`, and the missing
    // folder alone turns it into `projectless`.
    const facts = {
      conversationId: 'c',
      projectId: 'p',
      scopeKey: 'p',
      status: 'project',
    } as const;
    expect(resolveProjectSurface(facts)).toMatchObject({
      status: 'projectless',
      canUseProjectSurfaceActions: true,
    });
  });
});

it('loadAccessRoster sends one request for several callers, and a new one after a failure', async () => {
  // Each request takes the next answer, first the failure and then the members.
  const answers = [createServiceResponse({}, 500), { members: [{ user_id: 'ada' }] }];
  const { sent } = stubCloudService(() => answers.shift());
  const load = () => loadAccessRoster('project', 'p', 'invite', 'ada');
  const failed = load();
  // The promise is cached before the request finishes, so the second caller gets the very same
  // object.
  expect(load()).toBe(failed);
  // The roster's own `catch` handler was attached earlier than this one, so the failed entry is
  // already removed when the test continues.
  await expect(failed).rejects.toThrow('Failed to load project access');
  expect(await load()).toEqual([{ user_id: 'ada' }]);
  await load();
  // Four calls lead to two requests: the first two share the failure, and the last two share the
  // success.
  expect(sent).toHaveLength(2);
});

// The checked data has 3 bytes. The first record passes because its hash is trimmed and lowercased
// before the comparison. A size of 4 fails before any hashing, 63 digits fail the format check,
// and 64 digits have a valid format but don't match the computed hash.
it.each([
  [
    {
      size: 3,
      contentHash: ` ${'BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD'} `,
    },
    null,
  ],
  [{ size: 4 }, 'Attachment bytes do not match the recorded file size.'],
  [{ contentHash: 'a'.repeat(63) }, 'The recorded attachment content hash is invalid.'],
  [{ contentHash: 'a'.repeat(64) }, 'Attachment bytes do not match the recorded content hash.'],
])(
  'verifyAttachmentIntegrity compares size and hash with the record %j',
  async (record, failure) => {
    const check = verifyAttachmentIntegrity(new Uint8Array([97, 98, 99]), record);
    if (failure) await expect(check).rejects.toThrow(failure);
    else await check;
  },
);

it('a project that writeProjectQuery has stored in the cache isn’t overwritten by the delayed response to an earlier request', async () => {
  const client = new QueryClient();
  const project = (name: string) => normalizeProject({ id: 'p', name });
  // Does nothing until `queryFn` runs and stores its `resolve` function here. The test then
  // decides when the response arrives.
  let answer = (_project: object) => {};
  const reading = client.fetchQuery({
    queryKey: projectQueryKey('p'),
    queryFn: () => new Promise((resolve) => (answer = resolve)),
  });
  // The request may be rejected when the newer project is written. Without this handler, Vitest
  // would report an unhandled rejection.
  reading.catch(() => {});
  await writeProjectQuery(client, project('New'));
  answer(project('Old'));
  // Waits for either outcome, so that the late `Old` response has had its chance to reach the
  // cache before the check.
  await Promise.allSettled([reading]);
  // Seeding must not replace an existing entry either, so the final check covers both `Old` and
  // `Seed`.
  seedProjectQuery(client, project('Seed'));
  expect(client.getQueryData(projectQueryKey('p'))).toMatchObject({ name: 'New' });
});
