/*
 * Builds a WebSocket server without its own port, so its caller must pass upgraded connections.
 */
import { WebSocketServer } from 'ws';
import { MAX_MESSAGE_BYTES } from '../carried-values';

export const createWebSocketServer = () =>
  new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, perMessageDeflate: false });
