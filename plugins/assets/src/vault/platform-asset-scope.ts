/** The vault account of what an administrator has set up for the whole server. No person's access may name it. */
export const PLATFORM_ASSET_SCOPE = "platform:assistant-environments";
