/** The longest that sending one attachment may take a client, in ms. */
export const ATTACHMENT_SEND_CEILING_MS = 10 * 60 * 1000;
