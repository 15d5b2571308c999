import { awaitsAnswer } from '../../../base/common/awaited-answer';
import type { MessageUnit } from '../../runtime-link';

interface ShownBlock {
  status?: unknown;
  groups?: { tool_calls?: { status_text?: string }[] }[];
}

/** Whether somebody has to allow a step of the turn before it goes on. */
export const isAskedIn = (units: readonly MessageUnit[]): boolean =>
  units.some(({ type, data }) => {
    const { status, groups = [] } = data as ShownBlock;
    const calls = groups.flatMap(({ tool_calls = [] }) => tool_calls);
    const isRunning = type === 'timeline_block' && status === 'running';
    return isRunning && calls.some(({ status_text }) => awaitsAnswer(status_text));
  });
