const ALLOWED_SCHEMES = 'http: https: about: blob: data: file: mailto:';
const POLICY = `frame-src ${ALLOWED_SCHEMES}; object-src ${ALLOWED_SCHEMES}`;

/**
 * Prevents embedded frames from opening addresses in other programs, because the browser would first ask the user in an
 * invisible window, which would block all further input. This is done with a content security policy, because no event
 * reports such an attempt early enough.
 */
export function preventFramesFromOpeningExternalPrograms(onBlockedAttempt: () => void): void {
  document.addEventListener('securitypolicyviolation', ({ originalPolicy }) => {
    if (originalPolicy === POLICY) onBlockedAttempt();
  });
  if (document.documentElement) return;
  // The document is still empty, so the element with the policy needs a temporary root and head.
  const create = (name: string) => document.createElementNS('http://www.w3.org/1999/xhtml', name);
  const [root, head, policy] = [create('html'), create('head'), create('meta')];
  policy.setAttribute('http-equiv', 'Content-Security-Policy');
  policy.setAttribute('content', POLICY);
  root.append(head);
  head.append(policy);
  document.append(root);
  // Removes the temporary elements. Their content security policy stays active.
  root.remove();
}
