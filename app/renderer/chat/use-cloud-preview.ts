import { useEffect, useRef } from 'react';
import type { ConversationRuntimeAccess } from '../conversation/runtime/chat-runtime-access';
import type { ChatThread } from '../conversation/thread/chat-thread';
import { previewRunOf } from './turn-rows';

/**
 * Looks for the preview of a chat that works in the cloud whenever its agent has started the project's
 * app there: nobody else tells of it. Answers how to look again; undefined for other chats.
 */
export function useCloudPreview(
  { messages, activeAssistantMessageId }: Pick<ChatThread, 'messages' | 'activeAssistantMessageId'>,
  { usesCloudRuntime, runtimeHandoff }: ConversationRuntimeAccess,
): (() => Promise<string | null>) | undefined {
  const find = usesCloudRuntime ? runtimeHandoff.refreshPreview : undefined;
  const followedId = useRef<string | null>(null);
  const foundRun = useRef<string | null>(null);
  useEffect(() => {
    // The last news of a turn may come when it isn't the active one any more.
    followedId.current = activeAssistantMessageId ?? followedId.current;
    if (!find || !followedId.current) return;
    const answer = messages.find(
      (row) => row.type === 'ai' && row.messageId === followedId.current,
    );
    const run = previewRunOf(answer)?.tool_call_id ?? null;
    if (!run || run === foundRun.current) return;
    foundRun.current = run;
    void find();
  }, [find, messages, activeAssistantMessageId]);
  return find;
}
