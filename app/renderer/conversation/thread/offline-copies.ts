import type { QueryClient } from '@tanstack/react-query';
import { type PausableWork, runWithPauses } from '../../../../base/common/pausable-work';
import { beforeLeaving } from '../../services/before-leaving';
import type {
  ActorCommandRecord,
  ActorProjection,
} from '../../services/cloud/actors/actor-records';
import { writeOfflineProjection } from '../../services/session/offline-read-cache';
import { readCachedConversation } from '../records/conversation-metadata';
import { readConversationBootstrap } from './conversation-bootstrap';

const WRITE_EVERY_MS = 1000;

/** While an answer grows, only its own record is written anew. */
const recordTexts = new WeakMap<ActorCommandRecord, string>();

function textOf(record: ActorCommandRecord): string {
  const text = recordTexts.get(record) ?? JSON.stringify(record);
  recordTexts.set(record, text);
  return text;
}

function* textsOf({ commands }: ActorProjection): PausableWork<void> {
  for (const record of commands) {
    textOf(record);
    yield;
  }
}

/** Its JSON text, divided at the commas between the commands. */
function projectionPieces({ commands, ...rest }: ActorProjection): string[] {
  const pieces = commands.map(textOf);
  const [first = '', ...others] = pieces;
  const opened = `${JSON.stringify(rest).slice(0, -1)},"commands":[${first}`;
  const last = others.pop();
  return last === undefined ? [`${opened}]}`] : [opened, ...others, `${last}]}`];
}

/** Keeps the device's copy of each conversation up to date, without writing each change by itself. */
export function createOfflineCopies(client: QueryClient) {
  const accountId = client.getDefaultOptions().queries?.meta?.accountId;
  const timers = new Map<string, ReturnType<typeof setTimeout>>();
  const underWay = new Set<Promise<void>>();

  function write(conversationId: string): void {
    clearTimeout(timers.get(conversationId));
    timers.delete(conversationId);
    // It may have been deleted, or its account signed out, since it changed.
    const held = readConversationBootstrap(client, conversationId);
    if (!held || !readCachedConversation(client, conversationId)) return;
    if (typeof accountId !== 'string') return;
    const pieces = projectionPieces(held.projection);
    const writing = writeOfflineProjection(accountId, conversationId, pieces).finally(() =>
      underWay.delete(writing),
    );
    underWay.add(writing);
  }

  /** Much may have been read at once. */
  async function writeBitByBit(conversationId: string): Promise<void> {
    const held = readConversationBootstrap(client, conversationId);
    if (held) await runWithPauses(textsOf(held.projection));
    // Unless it was written meanwhile.
    if (timers.has(conversationId)) write(conversationId);
  }

  // What was on the screen can be read again, however soon the user has quit.
  beforeLeaving(async () => {
    await Promise.all([...timers.keys()].map(writeBitByBit));
    await Promise.all(underWay);
  });

  return {
    writeSoon(conversationId: string): void {
      if (timers.has(conversationId)) return;
      timers.set(conversationId, setTimeout(writeBitByBit, WRITE_EVERY_MS, conversationId));
    },
    writeNow: write,
  };
}

export type OfflineCopies = ReturnType<typeof createOfflineCopies>;
