import { createHash, createHmac, randomBytes } from 'node:crypto';
import type { CloudContext } from '../service-module';
import { createPreparedStatementFactory } from '../statements';

const digestOf = (token: string) => createHash('sha256').update(token).digest('base64url');

/**
 * Manages the links to shared chats. The database contains only the hash of a link's token, so that a stolen copy
 * contains no usable links.
 */
export function createShareLinkManager(
  context: Pick<CloudContext, 'database' | 'keyFor' | 'address'>,
) {
  const key = context.keyFor('share-links');
  const { one, run } = createPreparedStatementFactory(context.database);
  const insert = run(
    'INSERT INTO share_links (conversation_id, seed, token_digest) VALUES (?, ?, ?)',
  );
  const read = one<{ seed: string }>('SELECT seed FROM share_links WHERE conversation_id = ?');
  const readByDigest = one<{ conversation_id: string }>(
    'SELECT conversation_id FROM share_links WHERE token_digest = ?',
  );

  /** Derives a link's token from the stored seed, so that the same link can be shown again. */
  const tokenFor = (conversationId: string, seed: string) =>
    createHmac('sha256', key).update(`${conversationId}:${seed}`).digest('base64url');
  const addressFor = (token: string) => `${context.address()}/invite/${token}`;

  function urlOf(conversationId: string): string | null {
    const link = read(conversationId);
    return link && addressFor(tokenFor(conversationId, link.seed));
  }

  return {
    urlOf,

    createOrReadUrl(conversationId: string): string {
      const existingUrl = urlOf(conversationId);
      if (existingUrl) return existingUrl;
      const seed = randomBytes(16).toString('base64url');
      const token = tokenFor(conversationId, seed);
      insert(conversationId, seed, digestOf(token));
      return addressFor(token);
    },

    /** Returns the ID of the conversation to which a link leads. */
    conversationOf: (token: string) => readByDigest(digestOf(token))?.conversation_id ?? null,
  };
}
