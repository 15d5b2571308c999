import type { QueryClient } from '@tanstack/react-query';
import {
  type PausableWork,
  runWithoutBlockingEventLoop,
} from '../../../../base/common/pausable-work';
import type {
  ActorCommandRecord,
  ActorProjection,
} from '../../services/cloud/actors/actor-records';
import { onBeforePageUnload } from '../../services/on-before-page-unload';
import { writeOfflineProjection } from '../../services/session/offline-read-cache';
import { readCachedConversation } from '../records/conversation-metadata';
import { readConversationBootstrap } from './conversation-bootstrap';

const WRITE_INTERVAL_MS = 1000;

/** The JSON text of each record. Only changed records are serialized again, which matters while an answer grows. */
const recordTexts = new WeakMap<ActorCommandRecord, string>();

function serializeRecord(record: ActorCommandRecord): string {
  const text = recordTexts.get(record) ?? JSON.stringify(record);
  recordTexts.set(record, text);
  return text;
}

function* serializeRecordsStepwise({ commands }: ActorProjection): PausableWork<void> {
  for (const record of commands) {
    serializeRecord(record);
    yield;
  }
}

/**
 * Serializes the conversation in several pieces, which form valid JSON if they are joined with commas. Only pieces that
 * have changed are saved again.
 */
function projectionPieces({ commands, ...rest }: ActorProjection): string[] {
  const pieces = commands.map(serializeRecord);
  const [first = '', ...others] = pieces;
  const opened = `${JSON.stringify(rest).slice(0, -1)},"commands":[${first}`;
  const last = others.pop();
  return last === undefined ? [`${opened}]}`] : [opened, ...others, `${last}]}`];
}

/**
 * Creates functions that write a conversation's offline copy to this device, either at once or at most once a second.
 */
export function createOfflineConversationWriter(queryClient: QueryClient) {
  const accountId = queryClient.getDefaultOptions().queries?.meta?.accountId;
  const timers = new Map<string, ReturnType<typeof setTimeout>>();
  const running = new Set<Promise<void>>();

  function write(conversationId: string): void {
    clearTimeout(timers.get(conversationId));
    timers.delete(conversationId);
    // Reads the state again, because the conversation may have been deleted, or the account signed out, since the
    // last change.
    const bootstrap = readConversationBootstrap(queryClient, conversationId);
    if (!bootstrap || !readCachedConversation(queryClient, conversationId)) return;
    if (typeof accountId !== 'string') return;
    const pieces = projectionPieces(bootstrap.projection);
    const writing = writeOfflineProjection(accountId, conversationId, pieces).finally(() =>
      running.delete(writing),
    );
    running.add(writing);
  }

  /** Serializes the conversation in short steps before writing it, so that a long one doesn't block the window. */
  async function writeWithPauses(conversationId: string): Promise<void> {
    const bootstrap = readConversationBootstrap(queryClient, conversationId);
    if (bootstrap)
      await runWithoutBlockingEventLoop(serializeRecordsStepwise(bootstrap.projection));
    // `write` removes the timer, so a missing timer means that the latest state was already written.
    if (timers.has(conversationId)) write(conversationId);
  }

  // Before the page closes, saves everything on the screen that isn't saved yet, so that it can be read offline later.
  onBeforePageUnload(async () => {
    await Promise.all([...timers.keys()].map(writeWithPauses));
    await Promise.all(running);
  });

  return {
    writeSoon(conversationId: string): void {
      if (timers.has(conversationId)) return;
      timers.set(conversationId, setTimeout(writeWithPauses, WRITE_INTERVAL_MS, conversationId));
    },
    writeNow: write,
  };
}

export type OfflineCopies = ReturnType<typeof createOfflineConversationWriter>;
