/*
 * Renders `usePullRequestLinks` inside its provider and checks which links it resolves, which it
 * opens, and when an open request expires. One pull request comes from the conversation's
 * metadata, the other is recognized by its address in Vostrel Git, whose base address comes from
 * the stubbed cloud service.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';
import { stubCloudService } from '../services/cloud/service-fixture';
import { PullRequestLinkProvider, usePullRequestLinks } from './pull-request-links';

afterEach(() => vi.unstubAllGlobals());

const OWN = 'https://github.com/a/b/pull/4';
/**
 * The folder `ab` repeats the first two characters after `proj_`. With any other folder the
 * address wouldn't match the project.
 */
const MANAGED = 'https://git.example/ab/proj_ab0123456789/pulls/7';

const project = { id: 'proj_ab0123456789', source_provider: 'vostrel' } as Project;
/**
 * The first worktree has no pull request, so the provider has to skip it.
 */
const conversationWith = (id: string): Conversation => ({
  id,
  title: null,
  project_id: project.id,
  status: 'active',
  metadata: { worktrees: { items: [{}, { pull_request: { url: OWN } }] } },
});

it("opens links to the conversation's own pull requests inside the application, and no others", async () => {
  stubCloudService(() => ({ enabled: true, push_base_url: 'https://git.example/' }));
  const onOpen = vi.fn();
  // The wrapper reads this variable on each render, so assigning it and calling `rerender`
  // switches the conversation.
  let conversation = conversationWith('c1');
  const client = new QueryClient();
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>
      <PullRequestLinkProvider conversation={conversation} project={project} onOpen={onOpen}>
        {children}
      </PullRequestLinkProvider>
    </QueryClientProvider>
  );
  const { result, rerender } = renderHook(() => usePullRequestLinks(), { wrapper });
  const open = (url: string) => act(() => result.current?.open(url));

  expect(result.current?.resolve(`${OWN}/files`)).toBe(OWN);
  // The conversation's own link resolves at once, but this one needs the base address, which
  // arrives asynchronously.
  await waitFor(() => expect(result.current?.resolve(`${MANAGED}/commits`)).toBe(MANAGED));

  open('https://github.com/a/b/pull/5');
  // `open` accepts only the exact address of a pull request. A link to one of its pages has to go
  // through `resolve` first.
  open(`${MANAGED}/commits`);
  expect(onOpen).not.toHaveBeenCalled();
  open(OWN);
  open(MANAGED);
  expect(onOpen).toHaveBeenCalledTimes(2);
  // The sequence is 2 because the two ignored links weren't counted. The base address has lost its
  // trailing slash.
  expect(result.current?.request).toEqual({
    scope: 'c1',
    url: MANAGED,
    sequence: 2,
    managedBaseUrl: 'https://git.example',
  });

  // The request still carries the scope `c1`, so it no longer counts in another conversation,
  // although both list the same pull request.
  conversation = conversationWith('c2');
  rerender();
  expect(result.current?.request).toBeNull();
});
