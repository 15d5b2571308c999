/*
 * Runs the sidebar hook with its real store against a stubbed service, and checks the titles of
 * chats, the running mark of an opened chat and the number of requests at startup. Each test
 * passes `stubService` a function that answers by path, then renders the hook inside the account's
 * query client. The inputs change afterwards, either through `rerender` or, in the startup test,
 * because the hook's own project list selects a project.
 */
import { useQueryClient } from '@tanstack/react-query';
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { type ReactNode, useLayoutEffect, useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { renameConversation } from '../../conversation/records/conversation-metadata';
import { AccountQueryClientProvider } from '../../services/cloud/account-query-client';
import { stubService } from '../../services/cloud/service-fixture';
import { useSidebarState } from './use-sidebar-state';

// The hook is unmounted first, so that its cleanup still runs with the stubs in place.
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const wrapper = ({ children }: { children: ReactNode }) => (
  <AccountQueryClientProvider accountId={null}>{children}</AccountQueryClientProvider>
);
/**
 * The ID follows from the project, so `chatOf('a')` and `chatOf('a', 'New')` are the same chat
 * with two titles. Both have the same `updated_at`, so the date alone can't tell which title is
 * newer.
 */
const chatOf = (project_id: string, title = 'Old') => ({
  id: `chat-of-${project_id}`,
  title,
  project_id,
  status: 'active' as const,
  updated_at: '2026-01-01T00:00:00Z',
});

it('the sidebar shows the open project’s chats, and a chat’s new title even before it is saved', async () => {
  // Replaced when the PATCH request arrives. Until the test calls it, that request stays open and
  // the rename counts as unsaved.
  let saveTitle = () => {};
  stubService(({ method, path }) => {
    if (path.startsWith('/projects')) return [{ id: 'a' }, { id: 'b' }];
    if (method === 'PATCH') {
      return new Promise((resolve) => {
        saveTitle = () => resolve(chatOf('a', 'New'));
      });
    }
    if (!path.startsWith('/chat/sidebar')) return {};
    // The answer contains just the projects named in the query, so the titles checked below also
    // show which groups were requested.
    const query = new URLSearchParams(path.split('?')[1]);
    const section = { total: 1, next_cursor: null };
    return {
      visible_conversation_counts: { a: 1, b: 1 },
      sections: [
        { ...section, kind: 'pinned', project_id: query.get('pinned_project_id'), items: [] },
        ...query.getAll('expanded_project_id').map((project_id) => ({
          ...section,
          kind: 'project',
          project_id,
          items: [chatOf(project_id)],
        })),
      ],
    };
  });
  const inputs = {
    activeProjectId: 'a',
    collapsedProjects: { b: true, none: true },
    activeConversationId: null,
    activeConversationBusy: false,
    sidebarRefreshKey: 0,
  };
  const { result, rerender } = renderHook(
    (props) => ({ state: useSidebarState(props), client: useQueryClient() }),
    { wrapper, initialProps: inputs },
  );
  const titles = () => result.current.state.loadedConversations.map(({ title }) => title);
  await waitFor(() => expect(titles()).toEqual(['Old']));
  expect(result.current.state).toMatchObject({
    expandedProjectIds: ['a'],
    projects: [{ id: 'a', conversation_count: 1 }, { id: 'b' }],
  });

  const renamed = renameConversation(result.current.client, chatOf('a'), 'New');
  await waitFor(() => expect(titles()).toEqual(['New']));
  // The service still answers with 'Old' here, while the rename is pending. The reloaded list must
  // not bring the old title back.
  await act(() => result.current.state.refreshSidebar());
  expect(titles()).toEqual(['New']);
  // The saved chat is as old as the listed one. `applyNewerTitle` prefers the local title when the
  // times are equal, so 'New' stays.
  saveTitle();
  await act(() => renamed);
  expect(titles()).toEqual(['New']);

  // `b` is still collapsed in these inputs, and its chat appears because `b` is now the open
  // project. The chat of `a` stays listed before it.
  rerender({ ...inputs, activeProjectId: 'b' });
  await waitFor(() => expect(titles()).toEqual(['New', 'Old']));
});

it('an opened chat stays marked as running until its page reports that it has finished', async () => {
  const id = 'chat-of-a';
  stubService(({ path }) => {
    if (path.startsWith('/projects')) return [{ id: 'a' }];
    if (path.endsWith('/statuses'))
      return { statuses: { [id]: { running: true, actor_revision: 1 } } };
    const section = { kind: 'project', project_id: 'a', total: 1, next_cursor: null };
    return { sections: [{ ...section, items: [chatOf('a')] }], visible_conversation_counts: {} };
  });
  const inputs = {
    activeProjectId: 'a',
    collapsedProjects: {},
    sidebarRefreshKey: 0,
    activeConversationId: null as string | null,
    activeConversationBusy: false,
  };
  // Disables the regular check of running chats, which would mark the chat as running.
  vi.spyOn(globalThis, 'setInterval').mockReturnValueOnce(undefined as never);
  const { result, rerender } = renderHook(useSidebarState, { wrapper, initialProps: inputs });
  const isRunning = () => result.current.busyMap[id];
  await waitFor(() => expect(isRunning()).toBe(true));
  const open = async (activeConversationBusy: boolean) => {
    rerender({ ...inputs, activeConversationId: id, activeConversationBusy });
    await act(() => new Promise((resolve) => setTimeout(resolve, 100)));
  };
  // No busy report has come for this chat yet, so false may just mean that its page is loading.
  // The mark from the service has to stay.
  await open(false);
  expect(isRunning()).toBe(true);
  await open(true);
  expect(isRunning()).toBe(true);
  // This time false follows true for the same chat, which means that it has finished.
  await open(false);
  expect(isRunning()).toBe(false);
});

it('the sidebar loads its chats only once when the first project is selected at startup', async () => {
  const reads: string[] = [];
  stubService(({ path }) => {
    if (path.startsWith('/projects')) return [{ id: 'a' }];
    if (path.startsWith('/chat/sidebar')) reads.push(path);
    return { visible_conversation_counts: {}, sections: [] };
  });
  const inputs = {
    collapsedProjects: {},
    activeConversationId: null,
    activeConversationBusy: false,
    sidebarRefreshKey: 0,
  };
  renderHook(
    () => {
      const [activeProjectId, open] = useState<string | null>(null);
      const state = useSidebarState({ ...inputs, activeProjectId });
      const first = state.projects[0]?.id ?? null;
      // Selects the project in the same commit in which the project list arrives, just as the full
      // load goes on to the chats. The change of project asks for a load of its own, which has to
      // notice the full one and give way.
      useLayoutEffect(() => open(first), [first]);
      return state;
    },
    { wrapper },
  );
  await waitFor(() => expect(reads).not.toEqual([]));
  // A surplus request could start after the first one, so the test gives it time to appear before
  // counting.
  await act(() => new Promise((resolve) => setTimeout(resolve, 50)));
  // The array has a single element, so a second request fails the test. The query names `none`
  // too, because no group is collapsed.
  expect(reads).toEqual([
    expect.stringContaining('expanded_project_id=a&expanded_project_id=none'),
  ]);
});
