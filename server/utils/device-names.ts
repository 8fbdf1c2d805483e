/** Names that Windows reserves for devices, whatever folder or extension is added. */
const DEVICE_NAME = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[\d¹²³]) *([.:]|$)/i;

export const isDeviceName = (name: string) => DEVICE_NAME.test(name);
