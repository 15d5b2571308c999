import { isAwaitingPermission } from '../../../base/common/permission-status';
import type { MessageUnit } from '../../runtime-link';
import { records } from './end-running-units';

/** Returns whether a step of the turn is waiting for permission. */
export const isWaitingForPermission = (messageUnits: readonly MessageUnit[]): boolean =>
  messageUnits
    .filter(({ type, data }) => type === 'timeline_block' && data.status === 'running')
    .flatMap(({ data }) => records(data.groups).flatMap((group) => records(group.tool_calls)))
    .some(({ status_text }) => isAwaitingPermission(String(status_text ?? '')));
