/*
 * Checks which source wins when resolveTurnStatus combines the message status, the running flag
 * and the statuses of the blocks.
 */
import { expect, it } from 'vitest';
import type { TurnStatus } from '../../conversation/rows/timeline-block';
import { createTimelineBlock } from './tool-call-fixture';
import { type MessageStatus, resolveTurnStatus } from './turn-status';

// The first two rows differ only in the order of the blocks: the later one decides. The last row
// shows that a completed message outweighs a failed block.
it.each<[TurnStatus[], boolean, MessageStatus, TurnStatus]>([
  [['running', 'paused'], true, 'streaming', 'paused'],
  [['paused', 'running'], true, 'streaming', 'running'],
  [['running', 'paused'], false, 'interrupted', 'steered'],
  [['failed', 'completed'], false, null, 'failed'],
  [['completed'], false, null, 'completed'],
  [['failed'], false, 'completed', 'completed'],
])(
  'for blocks with the statuses %j, running %s and the message status %s, returns %s',
  (statuses, running, message, status) => {
    const blocks = statuses.map((one) => createTimelineBlock('markdown', { status: one }));
    expect(resolveTurnStatus(blocks, running, message)).toBe(status);
  },
);
