/**
 * Carries values between Node and the page as JSON text. `encode` clones a value and packs it,
 * marking what JSON can't express with a `$` tag, and `decode` turns the tags back into objects.
 * Both sides number objects in the order they meet them, so a repeated object travels as a number.
 * This works only while `pack` and `unpack` visit everything in the same order.
 */
interface Base64 {
  toBase64(bytes: Uint8Array): string;
  fromBase64(text: string): Uint8Array;
}

/**
 * `$` names the kind, `v` holds the data, and `of` adds the flags of a pattern, the class of a
 * view or the name of an error.
 */
type Tagged = { $: string; v?: unknown; of?: string };

/**
 * Converts everything that `structuredClone` can copy to JSON text and back, including undefined,
 * dates, maps, binary data and circular references. The function is also sent to the page as text,
 * so it must use nothing from outside itself.
 */
export function createPlainData({ toBase64, fromBase64 }: Base64) {
  const refuse = () => new Error('An object could not be cloned.');

  // Cloning first rejects functions and symbols and turns class instances into plain objects, so
  // `pack` has fewer kinds to tell apart.
  function copy(value: unknown) {
    try {
      return structuredClone(value);
    } catch {
      throw refuse();
    }
  }

  function encode(value: unknown) {
    const seen = new Map<object, number>();

    function pack(value: unknown): unknown {
      if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
      if (value === undefined) return { $: 'undefined' };
      if (typeof value === 'bigint') return { $: 'bigint', v: String(value) };
      if (typeof value === 'number') {
        // JSON would write NaN and the infinities as null and -0 as 0.
        const isJson = Number.isFinite(value) && !Object.is(value, -0);
        return isJson ? value : { $: 'number', v: Object.is(value, -0) ? '-0' : String(value) };
      }
      if (typeof value !== 'object') throw refuse();
      const known = seen.get(value);
      // The comparison is with undefined because the first object has the number 0.
      if (known !== undefined) return { $: 'seen', v: known };
      // The number is given before the contents are packed, or a circular reference would never
      // end. A list that holds only itself becomes `[{"$":"seen","v":0}]`.
      seen.set(value, seen.size);

      // `Array.from` also visits the holes of a sparse list, which therefore arrive as undefined.
      if (Array.isArray(value)) return Array.from(value, pack);
      // The time is packed as well, since an invalid date has NaN here.
      if (value instanceof Date) return { $: 'date', v: pack(value.getTime()) };
      if (value instanceof RegExp) return { $: 'regexp', v: value.source, of: value.flags };
      if (value instanceof Map) {
        return { $: 'map', v: [...value].map(([key, item]) => [pack(key), pack(item)]) };
      }
      if (value instanceof Set) return { $: 'set', v: Array.from(value, pack) };
      if (value instanceof ArrayBuffer) return { $: 'buffer', v: toBase64(new Uint8Array(value)) };
      if (ArrayBuffer.isView(value)) {
        const { buffer, byteOffset, byteLength } = value;
        // Only the part that the view covers is sent, not its whole buffer. Two views of one
        // buffer arrive with separate buffers.
        const bytes = new Uint8Array(buffer as ArrayBuffer, byteOffset, byteLength);
        return { $: 'view', v: toBase64(bytes), of: value.constructor.name };
      }
      if (value instanceof Error) {
        return { $: 'error', v: [value.message, value.stack], of: value.name };
      }
      if (Object.getPrototypeOf(value) !== Object.prototype) throw refuse();
      const entries = Object.entries(value).map(([key, item]) => [key, pack(item)]);
      // An own `$` would be mistaken for a tag, and assigning `__proto__` in `decode` would set
      // the prototype. Such objects travel as pairs: `{ $: 1 }` becomes
      // `{"$":"object","v":[["$",1]]}`.
      return Object.hasOwn(value, '$') || Object.hasOwn(value, '__proto__')
        ? { $: 'object', v: entries }
        : Object.fromEntries(entries);
    }

    return JSON.stringify(pack(copy(value)));
  }

  function decode(text: string): unknown {
    const seen: unknown[] = [];
    // Gives an object the next number. Each container must be kept before its contents are
    // unpacked, as `pack` numbers it first; a later call would shift the numbers behind every
    // `seen` tag.
    const keep = <T>(value: T) => {
      seen.push(value);
      return value;
    };

    function unpack(packed: unknown): unknown {
      if (packed === null || typeof packed !== 'object') return packed;
      if (Array.isArray(packed)) {
        const list = keep([] as unknown[]);
        for (const item of packed) list.push(unpack(item));
        return list;
      }
      if (!Object.hasOwn(packed, '$')) {
        const object = keep({} as Record<string, unknown>);
        for (const [key, item] of Object.entries(packed)) object[key] = unpack(item);
        return object;
      }
      return unpackTagged(packed as Tagged);
    }

    function unpackTagged({ $, v, of }: Tagged): unknown {
      const text = v as string;
      const list = v as unknown[];
      switch ($) {
        case 'undefined':
          return undefined;
        case 'bigint':
          return BigInt(text);
        case 'number':
          return Number(text);
        case 'seen':
          return seen[v as number];
        case 'date':
          return keep(new Date(unpack(v) as number));
        case 'regexp':
          return keep(new RegExp(text, of));
        case 'buffer':
          return keep(new Uint8Array(fromBase64(text)).buffer);
        case 'view': {
          // The copy has a buffer of exactly its own length. The bytes from `fromBase64` may lie
          // somewhere inside a larger one, as Node's `Buffer` does with its pool.
          const { buffer } = new Uint8Array(fromBase64(text));
          const View = globalThis[of as 'Uint8Array'];
          return keep(new View(buffer));
        }
        case 'map': {
          const map = keep(new Map());
          // The pairs are read directly instead of through `unpack`, because `pack` gave them no
          // number.
          for (const [key, item] of list as [unknown, unknown][])
            map.set(unpack(key), unpack(item));
          return map;
        }
        case 'set': {
          const set = keep(new Set());
          for (const item of list) set.add(unpack(item));
          return set;
        }
        case 'error': {
          const error = keep(new Error(list[0] as string));
          // The result is a plain `Error` whatever the class was: a TypeError keeps only its name,
          // message and stack.
          return Object.assign(error, { name: of, stack: list[1] });
        }
        case 'object': {
          const object = keep({});
          for (const [key, item] of list as [string, unknown][]) {
            const value = unpack(item);
            // Defining the property makes even `__proto__` an ordinary entry, which an assignment
            // wouldn't.
            Object.defineProperty(object, key, {
              value,
              writable: true,
              enumerable: true,
              configurable: true,
            });
          }
          return object;
        }
        default:
          throw new Error(`Unknown kind of data: ${$}`);
      }
    }

    return unpack(JSON.parse(text));
  }

  return { encode, decode };
}

/**
 * Node's own pair of converters. Offset and length are passed because the bytes may be a part of a
 * larger buffer.
 */
export const plainData = createPlainData({
  toBase64: (bytes) =>
    Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  fromBase64: (text) => Buffer.from(text, 'base64'),
});
