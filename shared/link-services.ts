/** The domains of the services whose links get special treatment. */
const FAMILIES = {
  x: ['x.com', 'twitter.com'],
  youtube: ['youtube.com', 'youtu.be'],
  instagram: ['instagram.com', 'instagr.am'],
  tiktok: ['tiktok.com'],
  threads: ['threads.net', 'threads.com'],
  pinterest: ['pinterest.com', 'pin.it'],
  reddit: ['reddit.com', 'redd.it', 'v.redd.it'],
  vimeo: ['vimeo.com'],
};
/**
 * Taken from the keys of `FAMILIES`, so a new family extends the type by itself. Tables keyed by
 * it elsewhere are partial and compile without an entry for the new service.
 */
export type LinkService = keyof typeof FAMILIES;

/**
 * The dot before the name is what keeps `notx.com` from passing as `x.com`, while
 * `mobile.twitter.com` still belongs to `twitter.com`. Case is not evened out here, so both
 * arguments must be in lower case, as the hostname of a parsed web address is.
 */
export const isHostOrSubdomain = (host: string, name: string) =>
  host === name || host.endsWith(`.${name}`);

/** The service that a host belongs to; undefined for other hosts. */
export const serviceOfHost = (host: string) =>
  (Object.keys(FAMILIES) as LinkService[]).find((service) =>
    FAMILIES[service].some((name) => isHostOrSubdomain(host, name)),
  );

/** Services whose posts yt-dlp is known to download well. */
export const YTDLP_SOCIAL_HOSTS = [
  'youtube.com',
  'youtu.be',
  'youtube-nocookie.com',
  'x.com',
  'twitter.com',
  'mobile.twitter.com',
  't.co',
  'instagram.com',
  'instagr.am',
  'tiktok.com',
  'vm.tiktok.com',
  'vt.tiktok.com',
  'facebook.com',
  'fb.com',
  'fb.watch',
  'm.facebook.com',
  'reddit.com',
  'redd.it',
  'v.redd.it',
  'vimeo.com',
  'dailymotion.com',
  'dai.ly',
  'twitch.tv',
  'clips.twitch.tv',
  'pinterest.com',
  'pin.it',
  'threads.net',
  'threads.com',
  'linkedin.com',
  'tumblr.com',
  'imgur.com',
  'streamable.com',
  'rumble.com',
  'bilibili.com',
  'b23.tv',
  'vk.com',
  'vkvideo.ru',
  'snapchat.com',
  'loom.com',
  'drive.google.com',
  'docs.google.com',
  'dropbox.com',
  'soundcloud.com',
  'bandcamp.com',
  'mixcloud.com',
  'flickr.com',
  'deviantart.com',
  'bsky.app',
  'bsky.social',
  'truthsocial.com',
  'mastodon.social',
  'odysee.com',
  'kick.com',
  'nicovideo.jp',
];

/**
 * The name goes into the path as it stands, so it must be the file name of an icon: "x" gives an
 * address ending in `/icons/x.svg`.
 */
const brandMark = (name: string) =>
  `https://cdn.jsdelivr.net/npm/simple-icons@v13/icons/${name}.svg`;

/** Addresses of the services' logos, the best one first. */
export const SITE_LOGOS: Readonly<Record<string, readonly string[]>> = {
  'x.com': [
    'https://abs.twimg.com/responsive-web/client-web/icon-ios.77d25eba.png',
    brandMark('x'),
  ],
  'tiktok.com': [brandMark('tiktok')],
  'instagram.com': ['https://static.cdninstagram.com/rsrc.php/v4/yR/r/lam-fZmwmvn.png'],
  'youtube.com': ['https://www.youtube.com/s/desktop/f6b1a5a6/img/favicon_144x144.png'],
  'facebook.com': ['https://www.facebook.com/images/fb_icon_325x325.png'],
  'reddit.com': ['https://www.redditstatic.com/desktop2x/img/favicon/android-icon-192x192.png'],
  'threads.net': ['https://static.cdninstagram.com/rsrc.php/v4/yV/r/2KKkzyVYU9Y.png'],
};

/**
 * Leads hosts to the key in `SITE_LOGOS` under which their logos are listed. The lookup takes the
 * whole host and is done once, so `mobile.twitter.com` needs its own entry beside `twitter.com`,
 * and a value must not be another alias. Subdomains of a listed key, such as `m.youtube.com`, are
 * matched without an entry.
 */
export const SITE_LOGO_ALIASES: Readonly<Record<string, string>> = {
  'twitter.com': 'x.com',
  'mobile.twitter.com': 'x.com',
  'youtu.be': 'youtube.com',
  'youtube-nocookie.com': 'youtube.com',
  'instagr.am': 'instagram.com',
  'vm.tiktok.com': 'tiktok.com',
  'vt.tiktok.com': 'tiktok.com',
  'm.facebook.com': 'facebook.com',
  'fb.com': 'facebook.com',
  'fb.watch': 'facebook.com',
  'redd.it': 'reddit.com',
  'v.redd.it': 'reddit.com',
  'threads.com': 'threads.net',
};
