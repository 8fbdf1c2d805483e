/**
 * Trims before cutting, so 'a/b// ' becomes 'a/b'; undefined and '/' both give an empty string.
 */
export const withoutTrailingSlashes = (address = '') => address.trim().replace(/\/+$/, '');
