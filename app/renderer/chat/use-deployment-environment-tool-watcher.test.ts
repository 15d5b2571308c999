/*
 * Replays the life of a chat as a series of renders and checks which tool calls the watcher
 * reports. The calls on the mock add up over the whole test, so later checks slice off the earlier
 * reports and the order of the renders matters.
 */
import { renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import { useDeploymentEnvironmentToolWatcher } from './use-deployment-environment-tool-watcher';

/**
 * Each tuple becomes one tool call. Without a name, it is an update of the deployment environment.
 */
const answer = (...calls: [id: string, status: string, name?: string, summary?: string][]) =>
  ({
    type: 'ai',
    timelineBlocks: [
      {
        groups: [
          {
            tool_calls: calls.map(([tool_call_id, status, tool_name, summary]) => ({
              tool_call_id,
              status,
              summary,
              tool_name: tool_name ?? 'update_deployment_environment',
            })),
          },
        ],
      },
    ],
  }) as unknown as TranscriptRow;

it('a change that an agent makes to a deployment is reported only once, and only while the chat is open', () => {
  const heard = vi.fn();
  const { rerender } = renderHook(
    ({ chat, isLoaded, rows }) => useDeploymentEnvironmentToolWatcher(chat, isLoaded, rows, heard),
    { initialProps: { chat: 'a', isLoaded: false, rows: [] as TranscriptRow[] } },
  );
  const old = answer(['1', 'completed']);
  // Call 1 was already complete when the chat loaded, so it isn't news.
  rerender({ chat: 'a', isLoaded: true, rows: [old] });
  // Call 0 appears before a known answer, like older history, and stays silent too.
  rerender({ chat: 'a', isLoaded: true, rows: [answer(['0', 'completed']), old] });
  rerender({ chat: 'a', isLoaded: true, rows: [old, answer(['2', 'running'])] });
  expect(heard).not.toHaveBeenCalled();
  // Call 2 was seen running and is now complete, so it is reported. Call 3 is a different tool.
  const done = answer(['2', 'completed'], ['3', 'completed', 'read_file']);
  rerender({ chat: 'a', isLoaded: true, rows: [old, done] });
  rerender({ chat: 'a', isLoaded: true, rows: [old, done, answer(['4', 'failed'])] });
  expect(heard.mock.calls).toEqual([['update_deployment_environment']]);
  const publish = 'publish_current_workspace';
  rerender({ chat: 'a', isLoaded: true, rows: [answer(['5', 'running', publish])] });
  expect(heard).toHaveBeenCalledOnce();
  // A publishing call is reported as soon as it has a summary, even while it runs. Its completion
  // isn't reported again.
  rerender({ chat: 'a', isLoaded: true, rows: [answer(['5', 'running', publish, 'publishing'])] });
  rerender({ chat: 'a', isLoaded: true, rows: [answer(['5', 'completed', publish, 'live'])] });
  rerender({
    chat: 'a',
    isLoaded: true,
    rows: [answer(['6', 'canceled', publish, 'not allowed'])],
  });
  expect(heard.mock.calls.slice(1)).toEqual([[publish]]);
  // A failed publication is reported, unlike the canceled one and the failed update above.
  rerender({ chat: 'a', isLoaded: true, rows: [answer(['7', 'failed', publish, 'failed'])] });
  expect(heard.mock.calls.slice(2)).toEqual([[publish]]);
  // Call 8 is already complete in the first render of chat b, so the total stays at 3.
  rerender({ chat: 'b', isLoaded: true, rows: [answer(['8', 'completed'])] });
  expect(heard).toHaveBeenCalledTimes(3);
});
