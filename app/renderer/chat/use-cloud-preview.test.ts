/*
 * Checks when the hook asks for a new preview, by rendering it with a series of thread states and
 * reading the number of refreshes after each one. The same states run once for a cloud chat and
 * once for a chat on a computer. The calls in the answers differ only in their IDs, so the ID
 * alone tells a new app start from a known one.
 */
import { renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import { createRuntimeAccessFixture } from '../conversation/runtime/placement-fixture';
import { useRefreshCloudPreviewAfterAppStart } from './use-cloud-preview';

/** Creates an answer in which the agent has started the app with these tool calls. */
const answer = (messageId: string, ...calls: string[]) => {
  const toolCall = (id: string) => ({
    tool_call_id: id,
    tool_name: 'preview_run',
    status: 'completed',
  });
  const timelineBlocks = [{ groups: [{ tool_calls: calls.map(toolCall) }] }];
  return { type: 'ai', messageId, timelineBlocks } as unknown as TranscriptRow;
};

// Each array holds running totals, not refreshes per state.
it.each([
  ['in the cloud', 'cloud', [0, 1, 1, 2]],
  ['on a computer', 'device', [0, 0, 0, 0]],
] as const)(
  'refreshes the preview after an agent has started the app, but only in a chat that runs in the cloud (this one runs %s)',
  (_, placement, expected) => {
    const refreshPreview = vi.fn(async () => null);
    const conversation = { runtime_access: { placement, can_submit: true } };
    const place = createRuntimeAccessFixture({ conversation, handoff: { refreshPreview } });
    const old = answer('m1', 'call-1');
    const states = [
      { messages: [old], activeAssistantMessageId: null },
      { messages: [old, answer('m2', 'call-2')], activeAssistantMessageId: 'm2' },
      { messages: [old, answer('m2', 'call-2')], activeAssistantMessageId: null },
      { messages: [old, answer('m2', 'call-2', 'call-3')], activeAssistantMessageId: null },
    ];
    const { rerender } = renderHook(
      (thread) => useRefreshCloudPreviewAfterAppStart(thread, place),
      {
        initialProps: states[0] as {
          messages: TranscriptRow[];
          activeAssistantMessageId: string | null;
        },
      },
    );
    // In the cloud, the old answer gives 0 because no turn has been active yet. `call-2` in the
    // active answer gives 1, the end of the turn keeps 1, and the late `call-3` gives 2.
    const looked = states.map((state) => {
      rerender(state);
      return refreshPreview.mock.calls.length;
    });
    expect(looked).toEqual(expected);
  },
);
