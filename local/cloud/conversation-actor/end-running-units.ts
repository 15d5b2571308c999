import type { MessageUnit } from '../../runtime-link';

type Fields = Record<string, unknown>;

/** Returns a value if it is an array, or else an empty array. Reports from runtimes may be incomplete. */
export const records = (value: unknown): Fields[] => (Array.isArray(value) ? value : []);

/** Marks all running parts of a message as ended, because the runtime of their turn has gone. */
export function markRunningStepsAsEnded(
  messageUnits: MessageUnit[],
  status: 'canceled' | 'failed',
  endTime: string,
): MessageUnit[] {
  const endCall = (call: Fields): Fields => {
    if (call.status !== 'running') return call;
    const { status_text: _, ...rest } = call;
    return { ...rest, status };
  };
  return messageUnits.map(({ type, data }) => {
    const isRunning = type === 'timeline_block' && data.status === 'running';
    if (!isRunning) return { type, data };
    const endedData: Fields = {
      ...data,
      status,
      completed_at: endTime,
      revision: Number(data.revision) + 1,
    };
    if (data.groups) {
      endedData.groups = records(data.groups).map((group) => ({
        ...group,
        tool_calls: records(group.tool_calls).map(endCall),
      }));
    }
    return { type, data: endedData };
  });
}
