const MEGABYTES = 10;

/** How large a file may be that goes along with a prompt. */
export const MAX_ATTACHMENT_BYTES = MEGABYTES * 1024 * 1024;
export const ATTACHMENT_TOO_LARGE = `File exceeds ${MEGABYTES} MB limit`;
