/*
 * Hands out the default dispatchers, each created on first use and never destroyed, so static
 * destructors can still use them.
 */
#include "tavrin/net/TcpInfo.h"

namespace tavrin {

TcpInfo::IoctlDispatcher* TcpInfo::IoctlDispatcher::getDefaultInstance() {
  static IoctlDispatcher* const dispatcher = new IoctlDispatcher;
  return dispatcher;
}

TcpInfoDispatcher* TcpInfoDispatcher::getDefaultInstance() {
  static TcpInfoDispatcher* const dispatcher = new TcpInfoDispatcher;
  return dispatcher;
}

}  // namespace tavrin
