/*
 * Serves two steps at the same address: GET only shows a page with a button, and POST hands the
 * token to the running application. Opening the link therefore has no effect until the button is
 * pressed.
 */
import { html } from 'hono/html';
import { refuseOtherOsUsers } from '../request-checks';
import type { CloudServiceModule } from '../service-module';
import { createServicePageHeaders, renderHtmlPage } from '../service-page';

/**
 * The form has no `action`, so the browser posts to the current URL, which carries the token.
 */
const OPEN = html`<form method="post"><button class="action">Open in Vostrel</button></form>`;

/**
 * Serves the page behind an invitation link. Its button opens the invitation in the running application.
 * `openInApplication` returns false if no application is running.
 */
export function createInvitationPageModule(
  openInApplication: (token: string) => boolean,
): CloudServiceModule {
  return {
    name: 'invite-page',
    openRoutes(app) {
      app.get('/invite/:token', (c) => {
        const content = html`<p>In Vostrel, sign in with the email address that was invited.</p>${OPEN}`;
        const page = renderHtmlPage('A chat was shared with you', content);
        return c.html(page, 200, createServicePageHeaders());
      });
      app.post('/invite/:token', refuseOtherOsUsers, (c) => {
        const isOpened = openInApplication(c.req.param('token'));
        // Both outcomes answer with status 200. The failure page repeats the button so that the
        // user can retry.
        const page = isOpened
          ? renderHtmlPage('Invitation opened in Vostrel', html`<p>You can close this page.</p>`)
          : renderHtmlPage(
              'Vostrel is not running',
              html`<p>Start Vostrel, then try again.</p>${OPEN}`,
            );
        return c.html(page, 200, createServicePageHeaders());
      });
    },
  };
}
