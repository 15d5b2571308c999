/*
 * Checks that the busy state belongs to the chat that reported it and doesn't carry over when
 * another chat is opened.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import type { Workspace } from './selection/use-workspace';
import { useCurrentChatState } from './use-open-chat-state';

it("doesn't show a chat as busy if only the previously opened one is busy", () => {
  const at = (sessionKey: string) =>
    ({ selection: { sessionKey, conversationId: sessionKey }, conversation: null }) as Workspace;
  const { result, rerender } = renderHook(useCurrentChatState, { initialProps: at('one') });
  act(() => result.current.reports.onBusyChange(true));
  expect(result.current.busy.getSnapshot()).toBe(true);
  // The hook still holds 'one' as the busy session, but now compares it with 'two'.
  rerender(at('two'));
  expect(result.current.busy.getSnapshot()).toBe(false);
});
