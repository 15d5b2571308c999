import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { eventually } from '../eventually';

export const FIELD = [0, 255, 170] as const;
export const FILE_FIELD = [255, 170, 0] as const;
/** The color of the icon in the page's tab. */
export const ICON = [0, 170, 255] as const;

const TELL = `const tell = (text) => fetch('/', { method: 'POST', body: text });`;

const FRAME = `<input type="file" id="file" style="background: rgb(${FILE_FIELD})">
<script>${TELL}
  file.onchange = async () => tell('file: ' + await file.files[0].text());
</script>`;

const page = (port: number) => `<!doctype html><title>Telling</title>
<link rel="icon" href="data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 1 1'>
  <path fill='rgb(${ICON})' d='M0 0h1v1H0z'/></svg>">
<input id="field" style="background: rgb(${FIELD})">
<iframe src="http://127.0.0.1:${port}/frame"></iframe>
<script>${TELL}
  field.oninput = () => tell('field: ' + field.value);
  new Worker('/worker').onmessage = ({ data }) => tell('worker: ' + data);
</script>`;

/** A page that reports to the test what has happened in it, because the test has no other access to it. */
export class ReportingPage {
  private constructor(
    readonly address: string,
    private readonly told: string[],
    readonly close: () => void,
  ) {}

  static async serve(): Promise<ReportingPage> {
    const told: string[] = [];
    const server = createServer(async (request, response) => {
      if (request.method === 'POST') told.push(await text(request));
      const { port } = server.address() as AddressInfo;
      const isScript = request.url === '/worker';
      response.setHeader('Content-Type', `text/${isScript ? 'javascript' : 'html'}`);
      response.end(isScript ? `postMessage('works')` : request.url === '/' ? page(port) : FRAME);
    });
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    const { port } = server.address() as AddressInfo;
    return new ReportingPage(`http://localhost:${port}/`, told, () => {
      server.close();
      server.closeAllConnections();
    });
  }

  waitForReport(what: string | RegExp, act = async () => {}): Promise<void> {
    return eventually(async () => {
      await act();
      const isIt = (text: string) => (typeof what === 'string' ? text === what : what.test(text));
      if (!this.told.some(isIt)) throw new Error(`Not “${what}”, but: ${this.told.join(', ')}`);
    });
  }
}
