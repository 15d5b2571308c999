/*
 * Checks that the hook requests the conversation again after a finished step, and stops once the
 * record shows a worktree. The query cache is real and only the service call is replaced. The
 * cached record is read anew through `held` at each render, because nothing here subscribes to the
 * cache.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, it, vi } from 'vitest';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { TranscriptRow } from '../rows/transcript-row';
import { readCachedConversation, storeConversationMetadata } from './conversation-metadata';
import { useNewWorkFolder } from './use-new-work-folder';

const recordIn = (mode: string) => ({ id: 'c', metadata: { git: { mode } } }) as never;
const rowsWith = (...statuses: string[]) =>
  [
    {
      type: 'ai',
      timelineBlocks: [{ groups: [{ tool_calls: statuses.map((status) => ({ status })) }] }],
    },
  ] as unknown as TranscriptRow[];

it('learns during a turn in which folder the agent works', async () => {
  const client = new QueryClient();
  const read = vi.spyOn(cloudApi, 'getConversation').mockResolvedValue(recordIn('worktree'));
  storeConversationMetadata(client, recordIn('local'));
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );
  const held = () => readCachedConversation(client, 'c') as Conversation;
  const { rerender } = renderHook((rows: TranscriptRow[]) => useNewWorkFolder(held(), rows, true), {
    wrapper,
    initialProps: rowsWith('running'),
  });
  // A running step doesn't count as done, so there are 0 steps and no request.
  expect(read).not.toHaveBeenCalled();
  rerender(rowsWith('completed', 'running'));
  await vi.waitFor(() => expect(held()).toEqual(recordIn('worktree')));
  // Two steps are done now, but the mode is already 'worktree', so the hook counts 0 and the
  // number of requests stays at 1.
  rerender(rowsWith('completed', 'completed'));
  expect(read).toHaveBeenCalledTimes(1);
});
