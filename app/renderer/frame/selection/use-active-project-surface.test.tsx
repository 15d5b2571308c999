/*
 * Holds the project request open with a promise that the test resolves itself, so that the status
 * can be checked both before and after the answer.
 */
import { renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, it, vi } from 'vitest';
import { AccountQueryClientProvider } from '../../services/cloud/account-query-client';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import type { SelectedChatAndProject } from './selection';
import { useActiveProjectSurface } from './use-active-project-surface';

it('the side panel shows a cached project without a folder as loading until the latest project data arrives', async () => {
  const project = { id: 'shop', name: 'Shop', path: null } as Partial<Project> as Project;
  // The promise runs its callback at once, so `answer` is the real resolver before the hook
  // renders.
  let answer = (_project: Project) => {};
  vi.spyOn(cloudApi, 'getProject').mockReturnValue(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  // The id must equal `conversationId` below, or the hook treats the chat as not loaded and stays
  // at `loading`.
  const chat = { id: 'c', project_id: 'shop' } as Partial<Conversation> as Conversation;
  const selection = {
    conversationId: 'c',
    project,
  } as Partial<SelectedChatAndProject> as SelectedChatAndProject;
  const { result } = renderHook(() => useActiveProjectSurface(selection, chat), {
    wrapper: ({ children }: { children: ReactNode }) => (
      <AccountQueryClientProvider accountId="ada">{children}</AccountQueryClientProvider>
    ),
  });
  const status = () => result.current.projectSurface.status;
  expect(status()).toBe('loading');
  // The answer equals the cached project, so only the end of the request can change the status.
  answer(project);
  await waitFor(() => expect(status()).toBe('unresolved'));
});
