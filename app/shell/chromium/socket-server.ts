import { WebSocketServer } from 'ws';
import { LARGEST_MESSAGE } from '../carried-values';

export const createSocketServer = () =>
  new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE, perMessageDeflate: false });
