/*
 * Checks how the author of a prompt is named, first with the plain function and a fixed roster,
 * then with the hook and a stubbed cloud service. The hook test changes the member list behind the
 * stub and rerenders with a new refresh key or project, since these are what should make the hook
 * read the roster again.
 */
import { cleanup, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import { AccountQueryClientProvider } from '../../services/cloud/account-query-client';
import { stubCloudService } from '../../services/cloud/service-fixture';
import { CollaboratorRefreshKeyContext } from '../../services/placement/use-conversation-roster';
import { AuthProvider } from '../../services/session/auth-provider';
import { createSessionSnapshot } from '../../services/session/session-fixture';
import { findPromptAuthor, useAuthorResolver } from './find-prompt-author';

const VIEWER = { id: 'ada', displayName: ' ', email: ' ada@till.example ' };
const person = (
  user_id: string,
  display_name: string | null,
  email = `${user_id}@till.example`,
) => ({
  user_id,
  display_name,
  email,
});
const chat = (facts: object) => ({
  id: 'c1',
  title: null,
  project_id: null,
  status: 'active' as const,
  ...facts,
});

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

describe('the author of a prompt', () => {
  const roster = [{ userId: 'bob', email: 'bob@till.example', label: 'Bob' }];
  // Only `bob` is in the roster. `owner` is recognized by the owner ID, and `eve` matches nothing,
  // so she gets the general label. Both use their ID as the seed.
  it.each([
    [null, 'ada@till.example', 'ada@till.example', true],
    ['ada', 'ada@till.example', 'ada@till.example', true],
    ['bob', 'Bob', 'bob@till.example', false],
    ['owner', 'Host', 'owner', false],
    ['eve', 'Collaborator', 'eve', false],
  ])('with the ID %s is shown as %s', (id, label, seed, isSelf) => {
    expect(findPromptAuthor(id, VIEWER, roster, 'owner')).toEqual({ label, seed, isSelf });
  });

  it('is shown by name, even if the author is the host', () => {
    // `bob` is both a member and the owner here, and the roster entry wins over `Host`.
    expect(findPromptAuthor('bob', VIEWER, roster, 'bob').label).toBe('Bob');
  });
});

it('reads the participants of a chat again when the project or the access to it changes', async () => {
  // The stub reads this variable on each request, so a new list takes effect with the next roster
  // request.
  let members = [person('ada', 'Ada')];
  const { bridge, lines } = stubCloudService(({ path }) =>
    path.startsWith('/projects/') ? { members, invitations: [] } : members,
  );
  bridge.answer(authChannels.bootstrapSession, () => createSessionSnapshot());
  // The wrapper reads this variable when it renders, so a new value reaches the hook with the next
  // `rerender`.
  let refreshKey = 0;
  const wrapper = ({ children }: { children: ReactNode }) => (
    <AuthProvider>
      <AccountQueryClientProvider accountId={null}>
        <CollaboratorRefreshKeyContext value={refreshKey}>{children}</CollaboratorRefreshKeyContext>
      </AccountQueryClientProvider>
    </AuthProvider>
  );
  const { result, rerender } = renderHook(
    ({ projectId }) => useAuthorResolver(chat({ project_id: projectId }), VIEWER),
    { wrapper, initialProps: { projectId: 'p1' } },
  );
  const rosterRequests = () => lines().filter((line) => line.includes('memberships'));
  await waitFor(() => expect(rosterRequests()).toHaveLength(1));
  // The viewer is the only member, and the chat has no sharing flags.
  expect(result.current.isShared).toBe(false);

  // `bob` has no display name, so his email is expected as the label.
  members = [person('ada', 'Ada'), person('bob', null)];
  refreshKey = 1;
  rerender({ projectId: 'p1' });
  await waitFor(() => expect(result.current.isShared).toBe(true));
  expect(result.current.resolveAuthor('bob').label).toBe('bob@till.example');

  rerender({ projectId: 'p2' });
  // The roster of `p2` hasn't arrived yet. The members of `p1` must not be used for it, so the
  // general label appears until the request finishes.
  expect(result.current.resolveAuthor('bob').label).toBe('Collaborator');
  await waitFor(() => expect(result.current.resolveAuthor('bob').label).toBe('bob@till.example'));
});
