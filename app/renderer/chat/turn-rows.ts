import { AWAITS_PERMISSION, isAwaitingPermission } from '../../../base/common/permission-status';
import { listToolCalls, type ToolCall } from '../conversation/rows/timeline-block';
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { currentDeviceId } from '../services/session/device-identity';

interface ActiveTurn {
  commandId: string | null;
  assistantMessageId: string | null;
}

export const isActiveTurnRow = (
  row: TranscriptRow,
  { commandId, assistantMessageId }: ActiveTurn,
): boolean =>
  row.type === 'ai' &&
  (row.turnId === commandId || (row.messageId !== null && row.messageId === assistantMessageId));

const awaitsPermission = ({ status_text }: ToolCall) => isAwaitingPermission(status_text);

/**
 * If the permission is requested on another computer, returns a status text with the name of that computer.
 * Otherwise, returns null.
 */
export function describeRemotePermissionRequest(conversation: Conversation | null): string | null {
  const { location, device_id, device_name } = conversation?.host_runtime ?? {};
  const ownDeviceId = currentDeviceId();
  const isElsewhere =
    ownDeviceId !== null && device_id && device_id !== ownDeviceId && location !== 'cloud';
  if (!isElsewhere || conversation?.access_role === 'collaborator') return null;
  return `${AWAITS_PERMISSION} on ${device_name?.trim() || 'another device'}`;
}

/** Replaces the status text of all steps that wait for a permission. */
export function replacePermissionStatusText(
  newStatusText: string,
  transcriptRow: TranscriptRow,
): TranscriptRow {
  if (
    transcriptRow.type !== 'ai' ||
    !listToolCalls(transcriptRow.timelineBlocks ?? []).some(awaitsPermission)
  ) {
    return transcriptRow;
  }
  const saying = (call: ToolCall) =>
    awaitsPermission(call) ? { ...call, status_text: newStatusText } : call;
  const timelineBlocks = transcriptRow.timelineBlocks?.map(({ groups, ...block }) => ({
    ...block,
    groups: groups?.map((group) => ({ ...group, tool_calls: group.tool_calls?.map(saying) })),
  }));
  return { ...transcriptRow, timelineBlocks: timelineBlocks ?? null };
}

/**
 * Returns the answer's last tool call that successfully started the project's app. The answer then shows a button that
 * opens the app.
 */
export const findPreviewStartCall = (row: TranscriptRow | undefined): ToolCall | undefined =>
  row?.type === 'ai'
    ? listToolCalls(row.timelineBlocks ?? []).findLast(
        ({ tool_name, status }) => tool_name === 'preview_run' && status === 'completed',
      )
    : undefined;
