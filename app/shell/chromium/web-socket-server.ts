/*
 * Builds a WebSocket server that leaves listening and HTTP upgrades to its caller.
 */
import { WebSocketServer } from 'ws';
import { MAX_MESSAGE_BYTES } from '../value-serialization';

export const createWebSocketServer = () =>
  new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, perMessageDeflate: false });
