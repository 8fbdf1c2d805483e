const { env } = process;

/** What Node asks the system for. */
const OF_THE_SYSTEM = new Set<string | symbol>(['HOME', 'TMPDIR', 'TZ']);

// Tests change the environment all the time, and the image library reads it in threads of its own,
// which can end the process. Their changes stay in this copy.
if (process.platform !== 'win32') {
  process.env = new Proxy(
    { ...env },
    {
      set(copy, name, value) {
        if (OF_THE_SYSTEM.has(name)) Reflect.set(env, name, value);
        return Reflect.set(copy, name, String(value));
      },
      deleteProperty(copy, name) {
        if (OF_THE_SYSTEM.has(name)) Reflect.deleteProperty(env, name);
        return Reflect.deleteProperty(copy, name);
      },
    },
  );
}
