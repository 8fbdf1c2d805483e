/** The page that the browser shows after the sign-in at xAI. */
export function callbackPage(isConnected: boolean) {
  const [heading, advice] = isConnected
    ? ['xAI connected', 'Return to Morlavex. You can close this tab.']
    : ['Connection failed', 'Return to Morlavex and try again.'];
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Morlavex xAI</title>
<style>
body { margin: 0; min-height: 100vh; display: grid; place-content: center; text-align: center;
  color: #ededee; background: #0b0b0c; font: 14px/1.5 system-ui, sans-serif; }
h1 { margin: 0 0 8px; font-size: 24px; font-weight: 500; }
p { margin: 0; color: #9a9aa0; }
</style>
</head>
<body><main><h1>${heading}</h1><p>${advice}</p></main></body>
</html>`;
}
