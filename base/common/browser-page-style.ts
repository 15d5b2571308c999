/**
 * The styles of all pages that the system browser shows during a sign-in. These pages can't load fonts or style sheets,
 * and are always dark.
 */
export const BROWSER_PAGE_STYLE = `
:root { color-scheme: dark; --page: #17181d; --text: #ebebf0; --muted: #a6a8b5; --line: #292a33; }
* { box-sizing: border-box; }
body { min-height: 100vh; margin: 0; padding: clamp(48px, 20vh, 240px) 24px 24px; background: var(--page); color: var(--text); font: 14px/22px system-ui, sans-serif; }
main { max-width: 360px; margin: 0 auto; }
.mark { display: block; width: 64px; height: 64px; border-radius: 15px; outline: 1px solid var(--line); }
h1 { margin: 32px 0 4px; font-size: 20px; font-weight: 600; line-height: 28px; text-wrap: balance; }
p { margin: 0; color: var(--muted); text-wrap: pretty; }
.action { display: inline-block; margin: 24px 0 20px; padding: 7px 16px; border-radius: 6px; background: var(--text); color: var(--page); font-weight: 500; text-decoration: none; }
.action:hover { background: #ffffff; }
.hint { font-size: 12px; line-height: 18px; }
:focus-visible { outline: 2px solid #8393ee; outline-offset: 2px; }
`;
