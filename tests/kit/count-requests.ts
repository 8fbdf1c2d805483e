/** How many requests of this route a stand-in has received, also those that it hasn't answered yet. */
export async function countRequests({ url }: { url: string }, route: string) {
  const requests = (await (await fetch(`${url}/sandbox/requests`)).json()) as { route: string }[];
  return requests.filter((one) => one.route === route).length;
}
