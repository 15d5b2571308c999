/*
 * Checks when the setup chat of a new project may still open. The creation itself is mocked, so
 * each case takes the callbacks that the hook passes to it and calls openProject directly. That
 * call selects the project and returns a check, which is evaluated after the simulated user
 * action.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, it, vi } from 'vitest';
import { createProject } from '../projects/create-project';
import type { Project } from '../services/cloud/projects/project';
import { navigateTo } from '../services/navigation/route-history';
import {
  getSelectionAfterConversationCreation,
  getSelectionForProject,
} from './selection/selection';
import { SelectionStore } from './selection/selection-owner';
import type { WorkspaceTabsStore } from './selection/workspace-tabs-owner';
import { useProjectCreation } from './use-project-creation';

// Vitest moves these mocks above the imports, so the hook already gets the mocked modules.
vi.mock('../projects/create-project', () => ({ createProject: vi.fn() }));
vi.mock('./use-new-chat-defaults', () => ({ useGetDefaultChatSettings: () => () => ({}) }));

const project = { id: 'p', name: 'Shop' } as Project;

it.each([
  ['has done nothing', true, () => {}],
  ['has opened the settings', false, () => navigateTo('/settings')],
  [
    'has sent a prompt',
    false,
    (store: SelectionStore) =>
      store.applyChange((selection) =>
        getSelectionAfterConversationCreation(selection, 'c1', selection.sessionKey),
      ),
  ],
])(
  'after a project was created, if the user %s, its setup chat may open: %s',
  (_, isExpected, act) => {
    const store = new SelectionStore('ada');
    // The settings case changes just the address, so the store must follow it for the check to
    // notice the new page.
    const stop = store.followAddress();
    const selectProjectInActiveTab = (selected: Project | null) =>
      store.applyChange((selection) => getSelectionForProject(selection, selected));
    const wrapper = ({ children }: { children: ReactNode }) => (
      <QueryClientProvider client={new QueryClient()}>{children}</QueryClientProvider>
    );
    const tabs = { selectProjectInActiveTab } as WorkspaceTabsStore;
    const actions = { selectConversation: () => {} } as never;
    const { result } = renderHook(() => useProjectCreation(store, tabs, actions, () => {}), {
      wrapper,
    });
    void result.current('/shop', { setupDevEnvironment: true });
    // The third argument holds the callbacks. The page, conversation and session are recorded
    // here, after the project was selected, so the selection of the project itself doesn't count
    // as a move by the user.
    const isStillThere = vi.mocked(createProject).mock.lastCall?.[2].openProject(project);
    act(store);
    expect(isStillThere?.()).toBe(isExpected);
    stop();
  },
);
