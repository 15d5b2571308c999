import { html } from 'hono/html';
import type { CloudArea } from '../area';
import { refuseOtherUsers } from '../caller-checks';
import { servicePage, servicePageHeaders } from '../service-page';

const OPEN = html`<form method="post"><button class="action">Open in Vostrel</button></form>`;

/**
 * Serves the page behind an invitation link. Its button opens the invitation in the running application.
 * `tellApplication` returns false if no application is running.
 */
export function createInvitePage(tellApplication: (token: string) => boolean): CloudArea {
  return {
    name: 'invite-page',
    openRoutes(app) {
      app.get('/invite/:token', (c) => {
        const content = html`<p>Sign in there with the address that was invited.</p>${OPEN}`;
        const page = servicePage('A conversation was shared with you', content);
        return c.html(page, 200, servicePageHeaders());
      });
      app.post('/invite/:token', refuseOtherUsers, (c) => {
        const page = tellApplication(c.req.param('token'))
          ? servicePage('Go on in Vostrel', html`<p>You can close this page.</p>`)
          : servicePage('Vostrel is not running', html`<p>Start it, then try again.</p>${OPEN}`);
        return c.html(page, 200, servicePageHeaders());
      });
    },
  };
}
