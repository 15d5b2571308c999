import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import type { ProtocolSession } from '../../../../base/node/browser-session';
import type { HangDetector } from './hang-detector';

type Commands = ProtocolMapping.Commands;
type InputMethod =
  | 'Input.dispatchMouseEvent'
  | 'Input.dispatchKeyEvent'
  | 'Input.dispatchDragEvent'
  | 'Input.imeSetComposition'
  | 'Input.insertText';

/**
 * Sends input to a page in its original order. The browser keeps the order only among inputs of the same kind, so a key
 * press could overtake the click that moves the focus. When the kind changes, this therefore waits until all earlier
 * input has arrived.
 */
export class InputQueue {
  private kind: InputMethod | null = null;
  private lastKind: Promise<unknown> = Promise.resolve();
  private readonly underWay = new Set<Promise<unknown>>();

  constructor(
    private readonly attached: () => Promise<ProtocolSession>,
    private readonly silence: Pick<HangDetector, 'heed'>,
  ) {}

  send<Method extends InputMethod>(
    method: Method,
    params: Commands[Method]['paramsType'][0],
  ): Promise<void> {
    if (method !== this.kind) {
      this.kind = method;
      this.lastKind = Promise.allSettled(this.underWay);
    }
    const sent = this.lastKind.then(async () => {
      const page = await this.attached();
      await this.silence.heed(page.send(method, params));
    });
    this.underWay.add(sent);
    const arrived = () => this.underWay.delete(sent);
    sent.then(arrived, arrived);
    return sent;
  }
}
