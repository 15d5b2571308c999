import { html } from 'hono/html';
import type { CloudArea } from '../area';
import { servicePage, servicePageHeaders } from '../service-page';

/** What a copied link opens in a browser: the way into the application, which then asks who is there. */
export function createInvitePage(applicationScheme: string): CloudArea {
  return {
    name: 'invite-page',
    openRoutes(app) {
      app.get('/invite/:token', (c) => {
        const link = `${applicationScheme}://invite/${encodeURIComponent(c.req.param('token'))}`;
        const content = html`<p>Sign in there with the address that was invited.</p>
          <a class="action" href="${link}">Open in Vostrel</a>`;
        return c.html(servicePage('A conversation was shared with you', content), 200, {
          ...servicePageHeaders(),
        });
      });
    },
  };
}
