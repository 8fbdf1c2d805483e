/*
 * Turns the last output of a failed yt-dlp run into a sentence that tells people what to do next.
 * The output is first folded into one line, then tested for special cases that need the link or
 * the cookies used, and after that against a table of general signs. The first match wins, so the
 * order of the tests is part of the behaviour. If nothing matches, the shortened output itself is
 * shown. The exported checks can also be used alone on raw output.
 */
import { systemFailure } from '../../../shared/failure-text.ts';
import { readLink } from '../../../shared/link-urls.ts';
import { labelOfBrowser } from './cookie-browsers.ts';

/**
 * Wider than isDecryptionFault: "could not find firefox cookies database" matches only here. The s
 * flag lets the pattern span line breaks in raw output.
 */
export const isCookieAccessError = (details: string) =>
  /could not find.*cookies database|failed to decrypt|could not copy.*cookie|unable to find.*cookie/is.test(
    details,
  );

/**
 * Also matches yt-dlp's hint to list the formats, in case the first phrase was cut off.
 */
export const isFormatUnavailableError = (details: string) =>
  /(?:requested )?format is not available|use --list-formats/i.test(details);

export const isNoVideoExtractorError = (details: string) =>
  /no video formats found|no video could be found in this tweet/i.test(details);

/**
 * Needs both a sign of TikTok, in the link or the output, and a phrase for a block. "[TikTok] Your
 * IP address is blocked" counts even with a link to another host, while a region block on another
 * site doesn't.
 */
export const isTikTokBlockedError = (details: string, url: string) =>
  (readLink(url)?.service === 'tiktok' || /tiktok/i.test(details)) &&
  /unexpected response from webpage request|geo-?restrict|not available in your country|tiktok is not available|unable to extract webpage video data|ip address is blocked/i.test(
    details,
  );

/**
 * Includes yt-dlp's own advice to "use --cookies", which catches the bot check of YouTube.
 */
const isLoginWall = (details: string) =>
  /login required|rate-limit reached|empty media response|use --cookies|requested content is not available/i.test(
    details,
  );

const isDecryptionFault = (details: string) =>
  /dpapi|failed to decrypt|could not copy (?:chrome|chromium|edge) cookie/i.test(details);

/**
 * In characters, for output that is shown as it is.
 */
const LONGEST = 420;

/** What sites answer and yt-dlp reports, in words for people. The first sign that matches counts. */
const REPORTS: [RegExp, (site: string) => string][] = [
  [/no space left on device/i, () => systemFailure('ENOSPC').message],
  [/read-only file system/i, () => systemFailure('EROFS').message],
  [
    /HTTP Error 429|too many requests/i,
    (site) => `${site} takes no more requests for a while. Wait some minutes and try again.`,
  ],
  [
    /HTTP Error 40[13]|private video|is private/i,
    (site) =>
      `${site} refused this download. Open the link in your browser to see whether it needs a sign-in, then retry.`,
  ],
  [
    /HTTP Error (?:404|410)|video unavailable|no longer available|has been removed/i,
    (site) => `${site} has nothing at this link any more. Check the link, or paste another one.`,
  ],
  [/HTTP Error 5\d\d/i, (site) => `${site} is out of order. Try again later.`],
  [
    /unsupported url/i,
    (site) =>
      `Nothing can be downloaded from this page of ${site}. Save the file in your browser and drop it here.`,
  ],
  [
    /timed out|getaddrinfo|name or service|connection (?:refused|reset|aborted)|network is unreachable|ssl:|urlopen error/i,
    (site) => `${site} could not be reached. Check your connection and try again.`,
  ],
  [
    /unable to extract|please report this issue|latest version/i,
    (site) => `The installed yt-dlp no longer understands ${site}. Update yt-dlp, then retry.`,
  ],
];

interface Attempt {
  /**
   * The link that the user gave, which may differ from the address that yt-dlp was run with, so
   * that messages name the site the user knows.
   */
  url: string;
  usedCookies: boolean;
  /**
   * The origin of the cookies, such as "firefox" or "file"; not set if none were used.
   */
  source?: string;
  /** Whether cookies were kept back because this version would also send them to other sites. */
  isOutdated?: boolean;
}

/** Turns yt-dlp's last output into one sentence for people. */
export function friendlyYtDlpError(
  said: string,
  { usedCookies, source, isOutdated, url }: Attempt,
) {
  // The patterns contain single spaces, so a line break inside a phrase would keep them from
  // matching.
  const details = said.replace(/\s+/g, ' ').trim();
  const service = readLink(url)?.service;
  const isInstagram = /instagram/i.test(details);
  if (isDecryptionFault(details)) {
    return 'Could not read Chrome/Edge cookies on Windows. Pick Firefox or another browser in Settings, or export a cookies.txt file into your Morlavex folder.';
  }
  // Must come before REPORTS: "Unable to extract webpage video data" would match the row that
  // advises updating yt-dlp.
  if (isTikTokBlockedError(details, url)) {
    return 'TikTok is blocked from this network. Morlavex will try a fallback unfurl; if that also fails, this post cannot be downloaded locally.';
  }
  if (isFormatUnavailableError(details)) {
    return service === 'youtube' || /youtube/i.test(details)
      ? 'YouTube did not expose a downloadable video format for this link. Try again, or open the video while logged out if it is public.'
      : 'This link did not expose a downloadable video format. Try another quality or a different public URL.';
  }
  if (isLoginWall(details)) {
    // Cookies that were kept back leave usedCookies false, so without this case people would be
    // told to log in, which can't help until yt-dlp is updated.
    if (isOutdated) {
      return 'This site requires a logged-in browser session, and your yt-dlp is too old to be given its cookies. Update yt-dlp, then retry.';
    }
    // The cookies of browsers aren't used there, so a sign-in in the browser would change nothing.
    if (service === 'youtube' && !usedCookies) {
      return 'YouTube refused this download. Try again later or from another network, or export a cookies.txt file into your Morlavex folder.';
    }
    // Threads is tested before Instagram because its output may mention Instagram. The account to
    // log into is Instagram's for both.
    const isThreads = service === 'threads';
    const site = isThreads ? 'Threads' : isInstagram ? 'Instagram' : 'This site';
    const browser = labelOfBrowser(source) ?? 'your browser';
    const account = isInstagram || isThreads ? 'Instagram' : 'the site';
    return usedCookies
      ? `${site} still blocked this post after using ${browser} cookies. Open the post while logged in, then retry, or export a fresh cookies.txt.`
      : `${site} requires a logged-in browser session for this post. Log into ${account} in ${browser}, then retry.`;
  }
  const site = URL.parse(url)?.hostname.replace(/^www\./, '') ?? 'This site';
  // Rows with a precise cause come before the vague ones: output with both "HTTP Error 404" and
  // "please report this issue" gets the message about a missing page, not the one about updating.
  const known = REPORTS.find(([sign]) => sign.test(details));
  if (known) return known[1](site);
  const rest = details.replace(/^ERROR:/i, '').trim();
  // Output of just "ERROR:" leaves an empty text, so the general sentence takes its place.
  return rest.slice(0, LONGEST) || 'yt-dlp could not download this link.';
}
